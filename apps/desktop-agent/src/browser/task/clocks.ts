// Pages show clocks and countdowns, also in the forms that a step works on. That they run is no change.

/** When two looks were taken, and the times that stood still before the first, and just before the second. */
export interface Looks {
  readonly before: number;
  readonly now: number;
  readonly standing?: ReadonlySet<string> | undefined;
  readonly settled?: ReadonlySet<string> | undefined;
}

/** How long it takes until every clock with seconds has moved. */
export const TICK_MS = 1500;

/** "04:52", "298 s", "4 min 58 s" or "5 min ago". */
const CLOCK =
  /(?:vor|il y a|hace)\s+\d+\s*min[a-z]*|\d+\s*m(?:in[a-z]*)?\s+(?:ago|fa)\b|\d+(?:\s*:\s*\d\d){1,2}|(?:\d+\s*[hm][a-z]*[\s,]*){0,2}\d+(?=\s*(?:s|secs?|seconds?|sek|sekunden?|segundos?|secondes?|secondi)\b)/giu;
const HALF_DAY = 12 * 60;

export const withoutClocks = (text: string): string => text.replace(CLOCK, '');
/** How long ago something was goes on by itself, and stands still for a minute. */
const isAge = (clock: string): boolean => /^\D|\D$/.test(clock);

export const clocksIn = (texts: readonly string[]): ReadonlySet<string> =>
  new Set(texts.flatMap((text) => text.match(CLOCK) ?? []));

/**
 * Whether the texts differ at most in times that have moved just as far as the time that has passed. Those that are
 * known to have stood still before may not move, unless they are the time of day, which does so for a minute, or were
 * seen to go on moving: of two looks in quick succession both find a clock at the same second.
 */
export function isSameButForClocks(
  one: string,
  other: string,
  { before, now, standing, settled }: Looks,
): boolean {
  if (one === other) return true;
  if (withoutClocks(one) !== withoutClocks(other)) return false;
  const [was = [], is = []] = [one, other].map((text) => text.match(CLOCK) ?? []);
  const seconds = (now - before) / 1000;
  const slack = 2 + seconds / 10;
  return was.every((clock, index) => {
    const next = is[index] ?? '';
    const moved = Math.abs(countOf(clock) - countOf(next));
    if (moved === 0 || (isTimeOfDay(clock, before) && isTimeOfDay(next, now))) return true;
    // Hours and minutes look like minutes and seconds.
    const isRunning = Math.abs(moved - seconds) <= slack || Math.abs(moved - seconds / 60) <= 1;
    return isRunning && (isAge(clock) || !standing?.has(clock) || settled?.has(next) === false);
  });
}

/** What a clock shows, in its smallest unit. */
const countOf = (clock: string): number =>
  (clock.match(/\d+/g) ?? []).reduce((sum, part) => sum * 60 + Number(part), 0);

/** Whether a clock tells the time of day, of twelve or of twenty-four hours, and late by a minute at most. */
function isTimeOfDay(clock: string, at: number): boolean {
  const [hours, minutes] = clock.split(':').map(Number);
  if (hours === undefined || minutes === undefined) return false;
  const day = new Date(at);
  const late = day.getHours() * 60 + day.getMinutes() - (hours * 60 + minutes);
  return [0, 1].includes((late + 2 * HALF_DAY) % HALF_DAY);
}
