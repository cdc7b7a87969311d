/** Callers that come while the work is under way share it; the next one after its end starts it anew. */
export function createSingleFlight<Result, Args extends readonly unknown[] = []>(
  work: (...args: Args) => Promise<Result>,
): (...args: Args) => Promise<Result> {
  let running: Promise<Result> | null = null;

  return (...args) => {
    running ??= work(...args).finally(() => {
      running = null;
    });
    return running;
  };
}
