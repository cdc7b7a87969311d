import { storageTrouble } from '#common/storage/storage-trouble.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { Dialogs, ShellWindow } from '#shell/types/index.ts';
import { hostLog } from '../app/host-log.ts';
import { createCrashLimit } from './crash-limit.ts';
import type { FrontendLoad } from './frontend.ts';
import type { LocalRuntime } from './local-runtime.ts';

export interface RuntimeRestart {
  restartLocalServer(): Promise<void>;
  /** Why there is no runtime any more. Nobody but the person starts another one then. */
  readonly failure: string | undefined;
}

/** Puts another runtime in the place of one that died, and the UI on it. Never fails: the person is told. */
export function createRuntimeRestart(options: {
  readonly runtime: LocalRuntime;
  /** Loads the UI into a window again, as that window needs it. */
  readonly fill: (window: ShellWindow, options?: Pick<FrontendLoad, 'passive'>) => Promise<void>;
  readonly currentWindow: () => ShellWindow | undefined;
  readonly showError: Dialogs['error'];
  readonly quitting: () => boolean;
}): RuntimeRestart {
  const { runtime, fill, currentWindow, showError, quitting } = options;
  let restarting = false;
  let failure: string | undefined;
  /** The new runtime may die while the UI is still being loaded. */
  let diedAgain = false;
  const goesOnDying = createCrashLimit();

  runtime.onCrash(() => {
    diedAgain = true;
    hostLog.warn('The process that does the agent’s work ended; starting it again.');
    void restartLocalServer();
  });

  async function restartLocalServer(): Promise<void> {
    if (restarting || quitting()) return;
    restarting = true;
    failure = undefined;
    try {
      do {
        diedAgain = false;
        await replaceRuntime();
      } while (diedAgain && !quitting());
    } catch (error) {
      failure = storageTrouble(error) ?? errorMessage(error);
      if (!quitting()) void showError(`${BRAND_NAME} could not recover`, failure);
    } finally {
      restarting = false;
    }
  }

  async function replaceRuntime(): Promise<void> {
    const window = currentWindow();
    // Whatever ends this load, the one onto the new runtime follows.
    const waiting = window && fill(window, { passive: true }).catch(() => {});
    await Promise.all([waiting, startAnother()]);
    await runtime.waitUntilReady();
    if (window) await showAgain(window);
  }

  /**
   * Short of memory, a system ends the window's page as well, and that ends its load. It is no failure of the runtime,
   * which could do nothing about it when the person tries again.
   */
  async function showAgain(window: ShellWindow, isLastTry = false): Promise<void> {
    if (window.state.closed) return;
    try {
      await fill(window);
    } catch (error) {
      if (!isLastTry) return showAgain(window, true);
      if (!quitting()) void showError(`${BRAND_NAME} could not recover`, errorMessage(error));
    }
  }

  async function startAnother(): Promise<void> {
    if (goesOnDying()) throw new Error('The process that does the agent’s work ends again and again.');
    await runtime.startLocalServer();
  }

  return Object.freeze({
    restartLocalServer,
    get failure() {
      return failure;
    },
  });
}
