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

  function publish(message: string, id: number): void {
    state = Object.freeze({ message, id });
    onChange(state);
  }

  function show(message: unknown): void {
    const text = typeof message === 'string' ? message.trim() : '';
    if (!text) return;
    timers.clearTimeout(timer as never);
    publish(text.length > LONGEST_MESSAGE ? `${text.slice(0, LONGEST_MESSAGE - 1)}…` : text, state.id + 1);
    timer = timers.setTimeout(dismiss, hideDelay);
  }

  function dismiss(): void {
    timers.clearTimeout(timer as never);
    if (state.message) publish('', state.id);
  }

  return Object.freeze({ show, dismiss, snapshot: () => state });
}
