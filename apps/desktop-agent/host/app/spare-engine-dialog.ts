import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { createEngine } from '#shell/engine/engine.ts';
import type { ShellOptions } from '#shell/types/index.ts';

/**
 * Shows an error when there is no engine, most likely because the data folder cannot hold one: another engine, in a
 * temporary folder, lives as long as the dialog. Never fails; the terminal has the error in any case.
 */
export async function showErrorWithSpareEngine(
  options: ShellOptions,
  title: string,
  message: string,
): Promise<void> {
  try {
    const folder = await mkdtemp(join(tmpdir(), 'orvanta-'));
    const engine = createEngine({ ...options, folder });
    try {
      const { createShell } = await import('#shell/shell.ts');
      const shell = createShell(engine);
      await shell.application.start();
      await shell.dialogs.error(title, message);
    } finally {
      await engine.close();
      await rm(folder, { recursive: true, force: true, maxRetries: 5 });
    }
  } catch {
    // Then nothing can be shown.
  }
}
