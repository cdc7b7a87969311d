import { errorMessage } from '#shared/coded-error.ts';
import { hostLog } from './host-log.ts';

export interface ShutDown {
  /** Whatever restarts itself stays down once this is true. */
  readonly quitting: boolean;
  /** Settles when everything has stopped and the application may end. */
  shutDownDesktopApplication(): Promise<void>;
}

export interface ShutDownSteps {
  /** While every page still exists. */
  readonly saveTabs: () => void;
  /** In this order, without waiting. */
  readonly stop: readonly (() => unknown)[];
  /** Then, while pages can still save. */
  readonly takeLastKeys: () => Promise<unknown>;
  /** All at the same time; the application ends when the last one is done. */
  readonly finish: readonly (() => Promise<unknown>)[];
}

/** Stops the application in order, once, however often it is asked to quit. Nothing can keep it from ending. */
export function createShutDown(steps: () => ShutDownSteps): ShutDown {
  let quitting = false;
  let finished: Promise<unknown> = Promise.resolve();

  async function shutDownDesktopApplication(): Promise<void> {
    if (!quitting) finished = shutDown();
    await finished;
  }

  async function shutDown(): Promise<void> {
    const options = steps();
    attempt(options.saveTabs, 'Could not save browser tabs before quitting:');
    quitting = true;
    for (const stop of options.stop) attempt(stop, 'Could not stop in order:');
    await options.takeLastKeys().catch(() => {});
    await Promise.allSettled(options.finish.map((finish) => finish()));
  }

  return Object.freeze({
    get quitting() {
      return quitting;
    },
    shutDownDesktopApplication,
  });
}

function attempt(work: () => unknown, warning: string): void {
  try {
    work();
  } catch (error) {
    hostLog.warn(`${warning} ${errorMessage(error)}`);
  }
}
