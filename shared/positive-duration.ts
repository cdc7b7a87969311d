/** A number of milliseconds from a setting, whole and above zero; anything else gives the fallback. */
export function positiveDuration(value: unknown, fallback: number): number {
  const milliseconds = Number(value);
  return Number.isFinite(milliseconds) && milliseconds > 0 ? Math.round(milliseconds) : fallback;
}
