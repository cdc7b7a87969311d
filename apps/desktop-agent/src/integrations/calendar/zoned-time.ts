// Times on a wall clock, and the instants that they are in a time zone. A wall time is held as if it were UTC.
const DAY_MS = 86_400_000;

/** The present name of a time zone, the only one by which Google knows it. */
export function canonicalGoogleCalendarTimeZone(name: string): string {
  return name.trim() === 'Asia/Calcutta' ? 'Asia/Kolkata' : name.trim();
}

export function isKnownTimeZone(timeZone: string): boolean {
  try {
    return Boolean(clockOf(timeZone));
  } catch {
    return false;
  }
}

/** What the zone's clocks show at an instant. */
export function wallTimeAt(instant: number, timeZone: string): number {
  const parts = clockOf(timeZone).formatToParts(instant);
  const part = (name: string) => Number(parts.find(({ type }) => type === name)?.value);
  return Date.UTC(part('year'), part('month') - 1, part('day'), part('hour'), part('minute'), part('second'));
}

/** The instants at which the zone's clocks show a time: none where they skip it, two where they go back. */
function instantsOf(wallTime: number, timeZone: string): number[] {
  const candidates = [-DAY_MS, 0, DAY_MS].map((shift) => wallTime - offsetAt(wallTime + shift, timeZone));
  return [...new Set(candidates)].filter((instant) => wallTimeAt(instant, timeZone) === wallTime);
}

const offsetAt = (instant: number, timeZone: string) => wallTimeAt(instant, timeZone) - instant;

export interface DayBounds {
  /** YYYY-MM-DD */
  readonly date: string;
  readonly timeMin: string;
  readonly timeMax: string;
}

export function googleCalendarDayBounds(dayOffset: number, timeZone: string, now: number): DayBounds {
  const midnight = (Math.floor(wallTimeAt(now, timeZone) / DAY_MS) + dayOffset) * DAY_MS;
  // A day whose midnight is skipped begins when the clocks jump.
  const begin = (wallTime: number) =>
    new Date(
      instantsOf(wallTime, timeZone)[0] ?? wallTime - offsetAt(wallTime - DAY_MS, timeZone),
    ).toISOString();
  return {
    date: new Date(midnight).toISOString().slice(0, 10),
    timeMin: begin(midnight),
    timeMax: begin(midnight + DAY_MS),
  };
}

/** The start or the end of an event, as Google writes it. */
export interface EventTime {
  readonly dateTime?: string;
  readonly date?: string;
  readonly timeZone?: string;
}

export const hasOffset = (dateTime: string) => /T.*(?:Z|[+-]\d\d:?\d\d)$/i.test(dateTime);

/**
 * The moment of a time in its zone. Not a number for what cannot be read, and for a time that the zone skips or has
 * twice.
 */
export function calendarEndpointInstant(
  { dateTime, date, timeZone }: EventTime,
  fallbackZone: string,
): number {
  const text = dateTime ?? date ?? '';
  if (hasOffset(text)) return Date.parse(text);
  // A day has no zone but the calendar's, whatever stands beside it.
  const zone = (dateTime && timeZone) || fallbackZone;
  const [, day, clock] = /^(\d{4}-\d\d-\d\d)(?:T(\d\d:\d\d(?::\d\d)?))?$/.exec(text) ?? [];
  const wallTime = Date.parse(`${day}T${clock ?? '00:00'}Z`);
  if (Number.isNaN(wallTime) || !isKnownTimeZone(zone)) return Number.NaN;
  if (!clock) return Date.parse(googleCalendarDayBounds(0, zone, noonOf(wallTime, zone)).timeMin);
  const [instant = Number.NaN, another] = instantsOf(wallTime, zone);
  return another === undefined ? instant : Number.NaN;
}

function noonOf(midnight: number, timeZone: string): number {
  const noon = midnight + DAY_MS / 2;
  return noon - offsetAt(noon, timeZone);
}

const clocks = new Map<string, Intl.DateTimeFormat>();

function clockOf(timeZone: string): Intl.DateTimeFormat {
  const clock =
    clocks.get(timeZone) ??
    new Intl.DateTimeFormat('en-US', {
      timeZone,
      hourCycle: 'h23',
      year: 'numeric',
      month: 'numeric',
      day: 'numeric',
      hour: 'numeric',
      minute: 'numeric',
      second: 'numeric',
    });
  clocks.set(timeZone, clock);
  return clock;
}
