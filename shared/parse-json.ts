/** Undefined for a text that is no JSON, which no JSON text ever gives. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** The same, with whole numbers that JavaScript would round as their digits. The id of one thing must not become another's. */
export function parseJsonExactly(text: string): unknown {
  try {
    return JSON.parse(text, (_, value, { source = '' }) =>
      typeof value === 'number' && !Number.isSafeInteger(value) && /^-?\d+$/.test(source) ? source : value,
    );
  } catch {
    return undefined;
  }
}
