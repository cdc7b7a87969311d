import { spawn } from 'node:child_process';

import type { Application } from '#shell/types/index.ts';

/** Quits, and starts the application again when this process has ended. False when the quit was held back. */
export async function restartApplication(
  application: Pick<Application, 'quit'>,
  modelKey: string | undefined,
): Promise<boolean> {
  // A parent that holds a channel to this process could not reach its successor: starting one is its business.
  const isSupervised = process.send !== undefined;
  // Without the addresses that this launch was asked to open.
  const args = [...process.execArgv, ...process.argv.slice(1, 2)];
  const env = { ...process.env, ORVAN_MODEL_KEY: modelKey };
  const relaunch = () => void spawn(process.execPath, args, { detached: true, stdio: 'ignore', env });

  if (!isSupervised) process.once('exit', relaunch);
  const hasQuit = await application.quit();
  if (!hasQuit) process.off('exit', relaunch);
  return hasQuit;
}
