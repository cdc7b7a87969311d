const DEEPEST = 20;
const UNSAFE_KEYS: ReadonlySet<string> = new Set(['__proto__', 'prototype', 'constructor']);

/** Refuses data that could change what objects inherit, or that nests without end. */
export function assertJsonData(value: unknown, depth = 0): void {
  if (depth > DEEPEST) throw new Error('Agent catalog nesting exceeds the limit.');
  if (typeof value !== 'object' || value === null) return;
  for (const [key, member] of Object.entries(value)) {
    if (UNSAFE_KEYS.has(key)) throw new Error('Unsafe agent data key.');
    assertJsonData(member, depth + 1);
  }
}
