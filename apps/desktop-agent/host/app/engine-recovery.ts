import { storageTrouble } from '#common/storage/storage-trouble.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { createCrashLimit } from '../processes/crash-limit.ts';
import { hostLog } from './host-log.ts';

/** Brings engine and window back when the engine has died under the running application. Never fails. */
export function createEngineRecovery(options: {
  readonly startEngine: () => Promise<void>;
  readonly openWindow: () => Promise<unknown>;
  readonly quitting: () => boolean;
  /** Whether the person wants another try. */
  readonly askToRetry: (title: string, message: string) => Promise<boolean>;
  readonly giveUp: () => Promise<void>;
  readonly now?: () => number;
}): () => Promise<void> {
  const { startEngine, openWindow, quitting, askToRetry, giveUp, now } = options;
  const goesOnDying = createCrashLimit(now);
  let isRecovering = false;
  let hasDied = false;
  /** Why the last start failed, where the person can do something about it. */
  let trouble: string | undefined;

  /** Whether there is an engine with a window again. */
  async function bringBack(): Promise<boolean> {
    hasDied = false;
    trouble = undefined;
    hostLog.warn('The browser that draws the windows ended; starting it again.');
    try {
      await startEngine();
      await openWindow();
    } catch (error) {
      trouble = storageTrouble(error);
      hostLog.warn(errorMessage(error));
      return false;
    }
    return !hasDied;
  }

  return async () => {
    hasDied = true;
    // The next engine may die while its window still opens.
    if (isRecovering) return;
    isRecovering = true;
    while (!quitting()) {
      if (goesOnDying() && !(await askToRetry(`${BRAND_NAME} could not recover`, trouble ?? GOES_ON_DYING))) {
        await giveUp();
        break;
      }
      if (await bringBack()) break;
    }
    isRecovering = false;
  };
}

const GOES_ON_DYING =
  'The browser that draws the windows ends again and again. Closing other programs may help, if the computer is short of memory.';
