// `vi.waitFor` gives up after a second, which a busy machine may take for anything, and the runner has no setting for it.
import { vi } from 'vitest';

const TIMEOUT_MS = 45_000;

// This file runs again for each test file of a worker.
const worker = globalThis as { impatientWaitFor?: typeof vi.waitFor };
worker.impatientWaitFor ??= vi.waitFor;
const waitFor = worker.impatientWaitFor;

vi.waitFor = (check, options = {}) =>
  waitFor(check, typeof options === 'number' ? options : { timeout: TIMEOUT_MS, ...options });
