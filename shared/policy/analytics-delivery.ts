export interface AnalyticsFailure {
  readonly tracked: false;
  readonly reason: 'analytics_error';
}

/** Runs something that only counts usage: whatever goes wrong in it reaches the log and nobody else. */
export async function safeAnalyticsCall<Result>(
  operation: () => Result | Promise<Result>,
  logError: (error: unknown) => void,
): Promise<Result | AnalyticsFailure> {
  let running: Result | Promise<Result>;
  try {
    running = operation();
  } catch {
    return failed(new Error('Analytics operation failed before it started.'), logError);
  }
  try {
    return await running;
  } catch (error) {
    return failed(error, logError);
  }
}

function failed(error: unknown, logError: (error: unknown) => void): AnalyticsFailure {
  try {
    logError(error);
  } catch {
    // A broken log is no reason to fail the work that was counted.
  }
  return { tracked: false, reason: 'analytics_error' };
}
