export interface State<Value extends object> {
  readonly current: Value;
  /** Replaces the record when something really changes, and says whether it did. */
  change(patch: Partial<Value>): boolean;
}

export function createState<Value extends object>(initial: Value): State<Value> {
  let current = Object.freeze({ ...initial });

  function change(patch: Partial<Value>): boolean {
    const keys = Object.keys(patch) as (keyof Value)[];
    if (keys.every((key) => same(current[key], patch[key]))) return false;
    current = Object.freeze({ ...current, ...patch });
    return true;
  }

  return Object.freeze({
    get current() {
      return current;
    },
    change,
  });
}

/** Whether two values say the same, also small records such as bounds. */
function same(one: unknown, other: unknown): boolean {
  return Object.is(one, other) || (typeof one === 'object' && JSON.stringify(one) === JSON.stringify(other));
}
