/** What "today" and "at nine" mean to the person. */
export interface SchedulingContext {
  /** YYYY-MM-DD */
  readonly currentDate: string;
  readonly timeZone: string;
}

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

export function systemCalendarTimeZone(): string {
  return new Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC';
}
