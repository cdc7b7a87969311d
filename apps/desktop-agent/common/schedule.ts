/** Calls back after a delay and returns what calls it off. */
export type Schedule = (callback: () => void, ms: number) => () => void;

/** A timer for work in the background: it never keeps the process alive. */
export const scheduleQuietly: Schedule = (callback, ms) => {
  const timer = setTimeout(callback, ms);
  timer.unref();
  return () => clearTimeout(timer);
};

/** Waits in the background. */
export function pause(ms: number): Promise<void> {
  return new Promise((resolve) => void scheduleQuietly(resolve, ms));
}
