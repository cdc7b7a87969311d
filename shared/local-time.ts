import type { SchedulingContext } from '#shared/ai/facts/told.ts';

export function calendarSchedulingContext(
  now = new Date(),
  timeZone = systemCalendarTimeZone(),
): SchedulingContext {
  const parts = new Intl.DateTimeFormat('en-US', {
    timeZone,
    year: 'numeric',
    month: '2-digit',
    day: '2-digit',
  });
  const { year, month, day } = Object.fromEntries(
    parts.formatToParts(now).map(({ type, value }) => [type, value]),
  );
  return { currentDate: `${year}-${month}-${day}`, timeZone };
}

/** The person's own clock, with its distance from UTC: "2026-12-27T20:04:35-05:00". */
export function localTime(now = new Date()): string {
  const offset = -now.getTimezoneOffset();
  const wallTime = new Date(now.getTime() + offset * 60_000).toISOString().slice(0, 19);
  const distance = new Date(Math.abs(offset) * 60_000).toISOString().slice(11, 16);
  return `${wallTime}${offset < 0 ? '-' : '+'}${distance}`;
}

/**
 * A time with the distance from UTC that its own day has here. Models copy the present one, and an appointment after
 * the clocks change is an hour off.
 */
export function withOffsetOfItsDay(
  time: string,
  now = new Date(),
  timeZone = systemCalendarTimeZone(),
): string {
  const [, local, offset] = /^(\d{4}-\d\d-\d\dT[\d:.]+)([+-]\d\d:\d\d)$/.exec(time) ?? [];
  const day = new Date(time);
  if (!local || Number.isNaN(day.getTime()) || offset !== offsetAt(now, timeZone)) return time;
  return `${local}${offsetAt(day, timeZone)}`;
}

function offsetAt(date: Date, timeZone: string): string {
  const parts = new Intl.DateTimeFormat('en', { timeZone, timeZoneName: 'longOffset' }).formatToParts(date);
  return parts.find(({ type }) => type === 'timeZoneName')?.value.slice('GMT'.length) || '+00:00';
}

export function systemCalendarTimeZone(): string {
  return new Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC';
}
