/** How long the steps of a request took, in whole milliseconds. */
export type StepTimings = { readonly name: string; readonly durationMs: number }[];

/** Adds the step to the caller's list when it ends, well or not. */
export async function timed<Result>(
  timings: StepTimings | undefined,
  name: string,
  step: () => Result | Promise<Result>,
): Promise<Result> {
  const start = performance.now();
  try {
    return await step();
  } finally {
    timings?.push({ name, durationMs: Math.round(performance.now() - start) });
  }
}
