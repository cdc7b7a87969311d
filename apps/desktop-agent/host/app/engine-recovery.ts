import { BRAND_NAME } from '#shared/brand-config.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { hostLog } from './host-log.ts';

const STEADY_MS = 60_000;

/** Brings engine and window back when the engine has died under the running application. */
export function createEngineRecovery(options: {
  readonly startEngine: () => Promise<void>;
  readonly openWindow: () => Promise<unknown>;
  readonly quitting: () => boolean;
  readonly giveUp: (title: string, message: string) => Promise<void>;
  readonly now?: () => number;
}): () => Promise<void> {
  const { startEngine, openWindow, quitting, giveUp, now = Date.now } = options;
  let lastLoss = Number.NEGATIVE_INFINITY;

  return async () => {
    if (quitting()) return;
    const again = now() - lastLoss < STEADY_MS;
    lastLoss = now();
    try {
      // One that dies at once will go on dying.
      if (again) throw new Error('The browser that draws the windows ended twice in a short time.');
      hostLog.warn('The browser that draws the windows ended; starting it again.');
      await startEngine();
      await openWindow();
    } catch (error) {
      if (!quitting()) await giveUp(`${BRAND_NAME} could not recover`, errorMessage(error));
    }
  };
}
