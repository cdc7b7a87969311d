/** Callers that come while the work is under way share it; the next one after its end starts it anew. */
export function createSingleFlight<Result>(work: () => Promise<Result>): () => Promise<Result> {
  let running: Promise<Result> | null = null;

  return () => {
    running ??= work().finally(() => {
      running = null;
    });
    return running;
  };
}
