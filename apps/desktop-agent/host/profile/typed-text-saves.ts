import { scheduleQuietly } from '#common/schedule.ts';
import { logFailure, storageTrouble } from '#common/storage/storage-trouble.ts';

const SAVE_DELAY_MS = 500;
const NEXT_TRY_MS = 10_000;

/** What the person types changes with every key. It's saved a moment later, and again until that has worked. */
export interface TypedTextSaves {
  soon(): void;
  /** Settles when what was to be saved soon is on the disk, or can't be. */
  finish(): Promise<void>;
}

export function createTypedTextSaves(parts: {
  /** Takes what there is at once, and may write it later. */
  readonly write: () => Promise<unknown>;
  readonly tellPerson: (notice: string) => void;
}): TypedTextSaves {
  let cancel: (() => void) | undefined;
  let written: Promise<void> = Promise.resolve();
  /** What the person knows to stand in the way; each save would say it again. */
  let toldTrouble: string | undefined;

  function save(): void {
    cancel?.();
    cancel = undefined;
    written = parts.write().then(() => {
      toldTrouble = undefined;
    }, notSaved);
  }

  function notSaved(error: unknown): void {
    logFailure(error);
    const trouble = storageTrouble(error);
    if (trouble && trouble !== toldTrouble) parts.tellPerson(`What you type can’t be saved. ${trouble}`);
    toldTrouble = trouble;
    cancel ??= scheduleQuietly(save, NEXT_TRY_MS);
  }

  return Object.freeze({
    soon() {
      cancel ??= scheduleQuietly(save, SAVE_DELAY_MS);
    },
    finish() {
      if (cancel) save();
      return written;
    },
  });
}
