import { useState } from 'preact/hooks';

const MOST_KEYS = 40;
const memory = new Map<string, unknown>();

/** A state that is still there when the panel comes back to a site. Never put a secret into it. */
export function usePanelMemoryState<Value>(
  key: readonly string[],
  initial: Value,
): [Value, (value: Value) => void] {
  const name = JSON.stringify(key);
  const [value, setValue] = useState(memory.has(name) ? (memory.get(name) as Value) : initial);
  return [
    value,
    (next) => {
      memory.delete(name);
      memory.set(name, next);
      for (const oldest of memory.keys()) if (memory.size > MOST_KEYS) memory.delete(oldest);
      setValue(next);
    },
  ];
}
