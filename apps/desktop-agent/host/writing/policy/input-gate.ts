import type { PageView } from '#shell/types/index.ts';
import type { InputGate } from '../contract.ts';

export const INPUT_GATE_WINDOW_MS = 3000;

export interface ObservingInputGate extends InputGate {
  /** Notes when this view is really used, until it closes. */
  observe(view: Pick<PageView, 'id' | 'on'>): void;
  forget(viewId: number): void;
}

/** Remembers when the person last used a view. There is one for the whole host. */
export function createInputGate({
  now = Date.now,
}: {
  readonly now?: () => number;
} = {}): ObservingInputGate {
  const lastUsed = new Map<number, number>();

  function recent(viewId: number): boolean {
    const age = now() - (lastUsed.get(viewId) ?? Number.NEGATIVE_INFINITY);
    return age >= 0 && age <= INPUT_GATE_WINDOW_MS;
  }

  return Object.freeze({
    observe(view) {
      view.on('pressed', () => lastUsed.set(view.id, now()));
      view.on('closed', () => lastUsed.delete(view.id));
    },
    recent,
    consume(viewId) {
      const isRecent = recent(viewId);
      lastUsed.delete(viewId);
      return isRecent;
    },
    mark: (viewId) => void lastUsed.set(viewId, now()),
    forget: (viewId) => void lastUsed.delete(viewId),
  } satisfies ObservingInputGate);
}
