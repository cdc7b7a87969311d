/** Reads these members of the document's own navigation timing, in the same order; null when it has none. */
export function readNavigationTiming(
  fields: readonly (keyof PerformanceNavigationTiming)[],
): unknown[] | null {
  const [entry] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
  return entry ? fields.map((field) => entry[field]) : null;
}
