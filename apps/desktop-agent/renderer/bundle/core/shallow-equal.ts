/** Whether two records hold the very same values; contents are never compared. */
export function shallowEqual(
  current: Readonly<Record<string, unknown>>,
  next: Readonly<Record<string, unknown>>,
): boolean {
  const keys = Object.keys(current);
  return (
    keys.length === Object.keys(next).length &&
    keys.every((key) => Object.hasOwn(next, key) && Object.is(current[key], next[key]))
  );
}
