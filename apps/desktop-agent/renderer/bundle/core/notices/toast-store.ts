import type { LaterOptions } from '../../../contracts/core/toast.ts';

export interface ToastState {
  readonly message: string;
  /** Rises with every toast shown, so that each is a new one to look at. */
  readonly id: number;
}

export interface ToastTimers {
  setTimeout(callback: () => void, delay: number): unknown;
  clearTimeout(timer: never): void;
}

export interface ToastStoreOptions {
  readonly onChange: (state: ToastState) => void;
  readonly hideDelay?: number;
  readonly timers?: ToastTimers;
}

const LONGEST_MESSAGE = 240;

export function createToastStore({ onChange, hideDelay = 6_000, timers = globalThis }: ToastStoreOptions) {
  let state: ToastState = Object.freeze({ message: '', id: 0 });
  let timer: unknown;
  /** Notices that are still to be read, as soon as nothing else is on view. */
  const later = new Map<string, LaterOptions>();

  function publish(message: string, id: number): void {
    state = Object.freeze({ message, id });
    onChange(state);
  }

  function show(message: unknown): void {
    const text = fitting(message);
    if (!text) return;
    timers.clearTimeout(timer as never);
    publish(text, state.id + 1);
    if (!later.get(text)?.lasts) timer = timers.setTimeout(dismiss, hideDelay);
  }

  function showLater(message: string, options: LaterOptions = {}): void {
    later.set(fitting(message), options);
    if (!state.message) show(message);
  }

  function dismiss(): void {
    timers.clearTimeout(timer as never);
    later.delete(state.message);
    if (state.message) publish('', state.id);
    const [next] = later.keys();
    show(next);
  }

  return Object.freeze({ show, showLater, dismiss, snapshot: () => state });
}

function fitting(message: unknown): string {
  const text = typeof message === 'string' ? message.trim() : '';
  return text.length > LONGEST_MESSAGE ? `${text.slice(0, LONGEST_MESSAGE - 1)}…` : text;
}
