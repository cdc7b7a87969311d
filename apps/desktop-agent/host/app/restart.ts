import { spawn } from 'node:child_process';

import { errorMessage } from '#shared/coded-error.ts';
import type { Application } from '#shell/types/index.ts';
import { hostLog } from './host-log.ts';

export interface Program {
  readonly command: string;
  readonly args: readonly string[];
  readonly env?: Readonly<Record<string, string>>;
}

/**
 * Quits, and starts the application again when this process has ended. False when the quit was held back.
 *
 * @param replace Puts another version in this one's place when nothing runs any more, and says what starts it.
 *   When that fails, this version starts again.
 */
export async function restartApplication(
  application: Pick<Application, 'quit'>,
  modelKey: string | undefined,
  replace?: () => Program,
): Promise<boolean> {
  // A parent that holds a channel to this process could not reach its successor: starting one is its business.
  const isSupervised = process.send !== undefined;

  function relaunch(): void {
    const { command, args, env } = successor(replace);
    if (isSupervised) return;
    const wholeEnv = { ...process.env, ORVAN_MODEL_KEY: modelKey, ...env };
    spawn(command, args, { detached: true, stdio: 'ignore', env: wholeEnv });
  }

  process.once('exit', relaunch);
  const hasQuit = await application.quit();
  if (!hasQuit) process.off('exit', relaunch);
  return hasQuit;
}

function successor(replace?: () => Program): Program {
  try {
    if (replace) return replace();
  } catch (error) {
    hostLog.error(`The update could not be put in place: ${errorMessage(error)}`);
  }
  // Without the addresses that this launch was asked to open.
  return { command: process.execPath, args: [...process.execArgv, ...process.argv.slice(1, 2)] };
}
