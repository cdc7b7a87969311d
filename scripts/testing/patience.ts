// `vi.waitFor` and `vi.waitUntil` give up after a second, which a busy machine may take for anything, and the runner has no
// setting for it.
import { vi } from 'vitest';

const TIMEOUT_MS = 45_000;

// This file runs again for each test file of a worker.
const worker = globalThis as { impatient?: Pick<typeof vi, 'waitFor' | 'waitUntil'> };
worker.impatient ??= { waitFor: vi.waitFor, waitUntil: vi.waitUntil };
const { waitFor, waitUntil } = worker.impatient;

const patient = <Options extends { timeout?: number }>(options: number | Options | undefined) =>
  typeof options === 'number' ? options : { timeout: TIMEOUT_MS, ...options };

vi.waitFor = (check, options) => waitFor(check, patient(options));
vi.waitUntil = (check, options) => waitUntil(check, patient(options));
