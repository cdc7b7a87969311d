export interface QuitSignals {
  /** In place of whoever answered them before. */
  answer(quit: () => void): void;
}

/** The system or the terminal wants the application to end, which may be while it still starts. */
export function createQuitSignals(quit: () => void): QuitSignals {
  let current = quit;
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => current());

  return Object.freeze({
    answer(next: () => void) {
      current = next;
    },
  });
}
