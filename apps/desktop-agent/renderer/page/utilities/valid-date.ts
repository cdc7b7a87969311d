/**
 * Gives null for other types and for unparsable values, never an Invalid Date.
 */
export function validDate(value: unknown): Date | null {
  if (typeof value !== 'string' && typeof value !== 'number' && !(value instanceof Date)) return null;
  const time = new Date(value);
  return Number.isNaN(time.getTime()) ? null : time;
}
