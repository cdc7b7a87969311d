import { useEffect, useRef, useState } from 'preact/hooks';

/**
 * A state that goes back to its first value after a while, if nothing newer came. When what it is about changes or is
 * gone, it starts anew, and nothing that began before reaches it any more.
 */
export function useSettlingState<State>(
  first: State,
  subject: readonly unknown[],
): [State, (next: State, lastingMs?: number) => void] {
  const [state, setState] = useState<State>(first);
  const timer = useRef<ReturnType<typeof setTimeout> | undefined>(undefined);
  const generation = useRef(0);
  const current = generation.current;
  useEffect(
    () => () => {
      generation.current++;
      clearTimeout(timer.current);
      setState(() => first);
    },
    subject,
  );

  function settle(next: State, lastingMs?: number): void {
    if (generation.current !== current) return;
    clearTimeout(timer.current);
    setState(() => next);
    if (lastingMs) timer.current = setTimeout(() => setState(() => first), lastingMs);
  }

  return [state, settle];
}
