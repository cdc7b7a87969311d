import { existsSync } from 'node:fs';
import { mkdtemp, rm, statfs } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { createEngine } from '#shell/engine/engine.ts';
import type { Dialogs, ShellOptions } from '#shell/types/index.ts';

const NEEDED_BYTES = 50_000_000;
/** A folder in memory, which Linux has, and has also when the disk is full. */
const IN_MEMORY = '/dev/shm';

async function makeFolder(): Promise<string> {
  const { bavail, bsize } = await statfs(tmpdir());
  const isFull = bavail * bsize < NEEDED_BYTES;
  return mkdtemp(join(isFull && existsSync(IN_MEMORY) ? IN_MEMORY : tmpdir(), 'orvanta-'));
}

/**
 * Shows a dialog when there is no engine, most likely because the data folder cannot hold one: another engine, in a
 * temporary folder, lives as long as the dialog. Never fails; undefined when nothing could be shown.
 */
export async function askWithSpareEngine<Answer>(
  options: ShellOptions,
  ask: (dialogs: Dialogs) => Promise<Answer>,
): Promise<Answer | undefined> {
  try {
    const folder = await makeFolder();
    const engine = createEngine({ ...options, folder });
    try {
      const { createShell } = await import('#shell/shell.ts');
      const shell = createShell(engine);
      await shell.application.start();
      // Nobody can answer a dialog whose engine is gone.
      const lost = new Promise<undefined>((resolve) =>
        shell.application.on('engine-lost', () => resolve(undefined)),
      );
      return await Promise.race([ask(shell.dialogs), lost]);
    } finally {
      await engine.close();
      await rm(folder, { recursive: true, force: true, maxRetries: 5 });
    }
  } catch {
    return undefined;
  }
}

/** Shows an error with an engine of its own, when the application has none. The terminal has the error in any case. */
export async function showErrorWithSpareEngine(
  options: ShellOptions,
  title: string,
  message: string,
): Promise<void> {
  await askWithSpareEngine(options, (dialogs) => dialogs.error(title, message));
}
