// What is typed is saved a moment after the key, and at once when its page is about to go.
import { SAVE_TYPED } from '#shared/tasks/unsent-text.ts';

export interface TypedSave {
  /** In place of later. */
  now(): void;
  cancel(): void;
}

const waiting = new Set<TypedSave>();
const underway = new Set<Promise<unknown>>();

export function saveTypedLater(save: () => unknown, delayMs: number): TypedSave {
  const timer = setTimeout(now, delayMs);
  const typedSave = { now, cancel };

  function now(): void {
    cancel();
    const saved = new Promise((resolve) => resolve(save())).catch(() => {});
    underway.add(saved);
    void saved.then(() => underway.delete(saved));
  }

  function cancel(): void {
    clearTimeout(timer);
    waiting.delete(typedSave);
  }

  waiting.add(typedSave);
  // No listener is added twice.
  window.addEventListener(SAVE_TYPED, saveNow);
  window.addEventListener('pagehide', saveNow);
  return typedSave;
}

/** Saves at once what was typed. The host asks again until nothing is on its way any more. */
function saveNow(event: Event): void {
  for (const typedSave of [...waiting]) typedSave.now();
  if (underway.size > 0) event.preventDefault();
}
