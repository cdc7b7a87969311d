/** Undefined for a text that is no JSON, which no JSON text ever gives. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
