import { options } from 'preact';

/** Does the work and draws everything it changed before it returns. */
export function flushSync<Result>(work: () => Result): Result {
  const schedule = options.debounceRendering;
  let draw: (() => void) | undefined;
  let isCollecting = true;
  // A new function each time: the renderer hands its queue to a scheduler it has not met, even when the
  // queue already waits for another one.
  options.debounceRendering = (process) => {
    if (isCollecting) draw = process;
    else queueMicrotask(process);
  };
  try {
    return work();
  } finally {
    isCollecting = false;
    options.debounceRendering = schedule;
    draw?.();
  }
}
