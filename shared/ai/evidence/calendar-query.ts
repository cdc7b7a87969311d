import { isIntegerWithin, isOneOf, membersOf, type Unread } from '../../checks.ts';

/** The next meeting, or the meetings of a day. */
export interface CalendarQuery {
  scope: 'next' | 'day';
  /** Days after today. */
  dayOffset: number;
}

export function validateCalendarQuery(value: unknown): CalendarQuery {
  const { scope, dayOffset } = membersOf(value as Unread<CalendarQuery>);
  if (!isOneOf(scope, ['next', 'day'] as const) || !isIntegerWithin(dayOffset, 0, 30)) {
    throw new Error('Explicit calendar scope and day offset are required.');
  }
  return { scope, dayOffset };
}
