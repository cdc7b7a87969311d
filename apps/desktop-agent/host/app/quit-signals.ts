export interface QuitSignals {
  /** In place of whoever answered them before. */
  answer(quit: () => void): void;
}

/** Ends the application when the system or the terminal wants it to, which may be while it still starts. */
export function createQuitSignals(quit: () => void): QuitSignals {
  let current = quit;
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => current());

  return Object.freeze({
    answer(next: () => void) {
      current = next;
    },
  });
}
