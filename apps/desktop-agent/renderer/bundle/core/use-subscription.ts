import { useLayoutEffect, useReducer } from 'preact/hooks';

/**
 * Draws the component from a source outside of it, and again whenever the source says so. `source` names
 * what is read, so that the component follows when it changes.
 */
export function useSubscription<Value>(
  subscribe: (listener: () => void) => () => void,
  read: () => Value,
  source: readonly unknown[],
): Value {
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  const value = read();
  useLayoutEffect(() => {
    const unsubscribe = subscribe(() => redraw(undefined));
    // It may have changed between drawing and subscribing.
    if (!Object.is(read(), value)) redraw(undefined);
    return unsubscribe;
  }, source);
  return value;
}
