import { storageTrouble } from '#common/storage/storage-trouble.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { RuntimeStartupSnapshot } from '#shared/processes/startup.ts';
import type { Dialogs, ShellWindow } from '#shell/types/index.ts';
import { hostLog } from '../app/host-log.ts';
import { createCrashLimit } from './crash-limit.ts';
import type { FrontendLoad } from './frontend.ts';
import type { LocalRuntime } from './local-runtime.ts';

const NEXT_TRY_MS = 3000;

export interface RuntimeRestart {
  restartLocalServer(): Promise<void>;
  /** Settles when the runtime that has died is replaced, or can't be. Undefined while there is nothing to wait for. */
  readonly absence: Promise<void> | undefined;
  /** Why there is no runtime any more. Nobody but the person starts another one then. */
  readonly failure: string | undefined;
}

export interface RuntimeRestartOptions {
  readonly runtime: LocalRuntime;
  /** Loads the UI into a window again, as that window needs it. */
  readonly fill: (window: ShellWindow, options?: Pick<FrontendLoad, 'passive'>) => Promise<void>;
  readonly windows: () => readonly ShellWindow[];
  readonly onBack: () => void;
  /** How the start of the newest runtime stands. */
  readonly readStatus: () => Promise<RuntimeStartupSnapshot>;
  /** False while no window can show it. */
  readonly tellPerson: (notice: string) => boolean;
  readonly showError: Dialogs['error'];
  readonly quitting: () => boolean;
}

/**
 * Puts another runtime in the place of one that died. The windows' pages stay, and nobody who types notices: what the
 * pages ask meanwhile waits. Never fails: the person is told.
 */
export function createRuntimeRestart(options: RuntimeRestartOptions): RuntimeRestart {
  const { runtime, fill, windows, showError, quitting } = options;
  let restarting: Promise<void> | undefined;
  let failure: string | undefined;
  /** Whether the new runtime has died, which it may do at the moment when it is ready. */
  let diedAgain = false;
  /** What the person knows to keep the new runtime from its work. */
  let toldTrouble = '';
  const goesOnDying = createCrashLimit();

  runtime.onCrash(() => {
    diedAgain = true;
    hostLog.warn('The process that does the agent’s work ended; starting it again.');
    void restartLocalServer();
  });

  async function restartLocalServer(): Promise<void> {
    if (restarting || quitting()) return;
    restarting = restart().finally(() => {
      restarting = undefined;
    });
    await restarting;
  }

  async function restart(): Promise<void> {
    const wasGivenUp = failure !== undefined;
    failure = undefined;
    try {
      do {
        diedAgain = false;
        await startAnother();
      } while (diedAgain && !quitting());
    } catch (error) {
      failure = storageTrouble(error) ?? errorMessage(error);
      if (!quitting()) tellFailure(failure);
      return;
    }
    // They ask for the runtime, too, so nobody may wait for them here.
    if (wasGivenUp) for (const window of windows()) void showAgain(window);
    runtime.link.send({ type: 'orvan-runtime:renderer-ready' });
    options.onBack();
  }

  async function startAnother(): Promise<void> {
    if (goesOnDying()) throw new Error('The process that does the agent’s work ends again and again.');
    await runtime.startLocalServer();
    toldTrouble = '';
    const tries = setInterval(() => void tryAgain().catch(() => {}), NEXT_TRY_MS);
    await runtime.waitUntilReady().finally(() => clearInterval(tries));
  }

  /**
   * Tells the person why there is no runtime, unless it has come back. What keeps one from its work may pass,
   * as a full disk does. It only tries again when told to, and the pages that have stayed offer no button for
   * that.
   */
  async function tryAgain(): Promise<void> {
    const { state, message } = await options.readStatus();
    if (state === 'starting' || state === 'ready') return;
    const notice = `Part of ${BRAND_NAME} stopped working and can’t start again yet. ${message}`;
    if (message !== toldTrouble && options.tellPerson(notice)) toldTrouble = message;
    runtime.link.send({ type: 'orvan-runtime:retry' });
  }

  function tellFailure(message: string): void {
    void showError(`${BRAND_NAME} could not recover`, message);
    // Each shows no more than that the runtime is missing, and lets the person try again. Whatever ends this load, the
    // one onto the next runtime follows.
    for (const window of windows()) fill(window, { passive: true }).catch(() => {});
  }

  /**
   * Loads a window's page again. A load that fails is no failure of the runtime, which could do nothing about
   * it when the person tries again.
   */
  async function showAgain(window: ShellWindow): Promise<void> {
    if (window.state.closed) return;
    try {
      await fill(window);
    } catch (error) {
      if (!quitting()) void showError(`${BRAND_NAME} could not recover`, errorMessage(error));
    }
  }

  return Object.freeze({
    restartLocalServer,
    get absence() {
      // Only its exit tells whether it needs another one, and comes a moment after the end of its channel.
      return restarting ?? runtime.ending?.then(() => restarting);
    },
    get failure() {
      return failure;
    },
  });
}
