// When a scheduled search runs. A time of day belongs to a time zone, whose clocks may skip or repeat it.
import { isIntegerWithin, isOneOf, matches } from '#shared/checks.ts';
import type { JobSearchCadence, JobSearchTiming } from '#shared/jobs/job-search-controls.ts';

export const CADENCES = ['off', 'daily', 'weekly'] as const satisfies readonly JobSearchCadence[];

interface Timing {
  readonly cadence: JobSearchCadence;
  readonly time?: unknown;
  readonly timeZone?: unknown;
  readonly weekday?: unknown;
}

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
/** The longest time until a run: a weekly time that the clocks skip comes a week later. */
const LONGEST_WAIT = 16 * DAY;

/**
 * Checks the time of a scheduled search. Nothing for one that runs a day or a week after the last one. Fails with what
 * the person should choose.
 */
export function validateScheduleTime({ cadence, time, timeZone, weekday }: Timing): JobSearchTiming {
  if ((time ?? timeZone ?? weekday ?? null) === null) return {};
  if (!matches(time, /^([01]\d|2[0-3]):[0-5]\d$/)) throw new Error('Choose a valid time.');
  if (typeof timeZone !== 'string' || !timeZone) throw new Error('Choose a timezone.');
  if (!isTimeZone(timeZone)) throw new Error('Choose a valid timezone.');
  if (cadence !== 'weekly') return { time, timeZone, weekday: null };
  if (!isIntegerWithin(weekday, 0, 6)) throw new Error('Choose a weekday.');
  return { time, timeZone, weekday };
}

/**
 * The ISO time of the first run after an instant. `previous` is the occurrence that has run: a local time that the
 * clocks repeat counts once.
 */
export function nextScheduleRun(schedule: Timing, after: number, previous?: string | null): string | null {
  const { cadence } = schedule;
  if (cadence === 'off') return null;
  const { time, timeZone, weekday } = validateScheduleTime(schedule);
  if (!time) return new Date(after + (cadence === 'daily' ? DAY : 7 * DAY)).toISOString();

  const clock = localClock(timeZone);
  const done = previous ? clock(Date.parse(previous)).date : null;
  const first = Math.floor(after / MINUTE) * MINUTE + MINUTE;
  for (let instant = first; instant < first + LONGEST_WAIT; instant += MINUTE) {
    const local = clock(instant);
    if (local.time !== time || local.date === done) continue;
    if (cadence === 'weekly' && new Date(local.date).getUTCDay() !== weekday) continue;
    return new Date(instant).toISOString();
  }
  throw new Error('Could not find the next scheduled time.');
}

export function isCadence(value: unknown): value is JobSearchCadence {
  return isOneOf(value, CADENCES);
}

function isTimeZone(timeZone: string): boolean {
  try {
    return Boolean(new Intl.DateTimeFormat('en', { timeZone }));
  } catch {
    return false;
  }
}

/** Tells the date (2026-03-29) and time (09:00) of an instant in a time zone. */
function localClock(timeZone: string | undefined) {
  const format = new Intl.DateTimeFormat('sv-SE', {
    timeZone,
    hourCycle: 'h23',
    year: 'numeric',
    month: '2-digit',
    day: '2-digit',
    hour: '2-digit',
    minute: '2-digit',
  });
  return (instant: number) => {
    const [date = '', time = ''] = format.format(instant).split(' ');
    return { date, time };
  };
}
