import { isFilledText, matches, membersOf, textOf } from '../../checks.ts';
import { distinct, list, record, type Shape, text, whole } from '../../shapes.ts';
import type { UnreadReply } from '../replies/replies.ts';

/** An entry of a calendar page as it stands there. The page's own ids never leave the device. */
export interface CalendarPageEvent {
  id: string;
  text: string;
}

export interface CalendarPageMeeting {
  /** The event it describes. */
  id: string;
  title: string;
  /** Minutes after midnight, or null where the page tells none. */
  startMinutes: number | null;
  endMinutes: number | null;
}

const MOST_EVENTS = 100;

/** Whether the facts of one day of a calendar page may be sent to be read. */
export const validCalendarBrowserFacts: Shape = record({
  date: isCalendarDate,
  timeZone: isTimeZone,
  events: distinct('id', list(record({ id: text(100, 1), text: text(2000, 1) }), MOST_EVENTS)),
});

/** Takes the meetings that were read only when each of them stands in the events that were sent. */
export function projectCalendarBrowserMeetings(
  reply: unknown,
  events: readonly CalendarPageEvent[],
): CalendarPageMeeting[] {
  const { meetings } = membersOf(reply as UnreadReply<'extractCalendarBrowserMeetings'>);
  if (!Array.isArray(meetings) || meetings.length > MOST_EVENTS) {
    throw new Error('Invalid Calendar evidence result.');
  }
  const unread = new Map(events.map((event) => [event.id, event.text]));
  return meetings.map((meeting) => {
    const { id, title, startMinutes, endMinutes } = membersOf(meeting) as Partial<CalendarPageMeeting>;
    const source = unread.get(textOf(id));
    const isBound =
      source !== undefined &&
      isFilledText(title, 1000) &&
      source.includes(title) &&
      isSpan(startMinutes, endMinutes);
    if (!isBound) throw new Error('Calendar result is not bound to captured evidence.');
    unread.delete(textOf(id));
    return { id, title, startMinutes, endMinutes } as CalendarPageMeeting;
  });
}

const isMinute = whole(24 * 60 - 1);

function isSpan(start: unknown, end: unknown): boolean {
  if (start === null) return end === null;
  return isMinute(start) && (end === null || isMinute(end));
}

function isCalendarDate(value: unknown): boolean {
  if (!matches(value, /^\d{4}-\d{2}-\d{2}$/)) return false;
  const midnight = new Date(`${value}T00:00:00Z`);
  return !Number.isNaN(midnight.getTime()) && midnight.toISOString().startsWith(value);
}

function isTimeZone(value: unknown): boolean {
  if (!isFilledText(value, 100)) return false;
  try {
    new Intl.DateTimeFormat('en', { timeZone: value });
    return true;
  } catch {
    return false;
  }
}
