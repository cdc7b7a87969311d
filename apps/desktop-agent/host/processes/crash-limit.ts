const WITHIN_MS = 60_000;
const MOST = 3;

/**
 * Counts how often a process has been replaced of late. The answer is true when it would only go on dying; then the
 * person decides, and the count begins anew.
 */
export function createCrashLimit(now: () => number = Date.now): () => boolean {
  let recent: readonly number[] = [];
  return () => {
    const time = now();
    recent = [...recent.filter((earlier) => time - earlier < WITHIN_MS), time];
    if (recent.length <= MOST) return false;
    recent = [];
    return true;
  };
}
