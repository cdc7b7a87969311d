// The times of a meeting, and which one is next.
import type { CalendarMeeting, CalendarMeetingsResult } from '#shared/integrations/calendar.ts';
import { systemCalendarTimeZone } from '#shared/local-time.ts';
import type { ProductPolicy } from '../../hosted/policy/product-policy.ts';
import { wallTimeAt } from './zoned-time.ts';

export const READ_MEETINGS = 'get_calendar_meetings';

const DAY_MINUTES = 1440;
const NOT_READ = 'not known';
const TIME_RANGE = /\b\d{1,2}(?::\d\d)?\s?(?:[ap]m)?\s*(?:–|-|to)\s*(\d{1,2}(?::\d\d)?\s?[ap]m)\b/i;

export interface NextMeetingOptions {
  readonly dayOffset: number;
  readonly now: number;
  readonly timeZone?: string;
  /** It lets the widget keep a meeting for a while that has just ended. Whoever asks for the next one has no use for that. */
  readonly productPolicy?: Pick<ProductPolicy, 'requireFeatureProductPolicy'>;
}

/** The minutes after midnight of a time such as "9:30 AM" or "14:05". */
export function calendarMeetingMinutes(time: string): number | null {
  const [, hours, minutes = '0', half] = /^(\d{1,2})(?::([0-5]\d))?\s*([ap]m)?$/i.exec(time.trim()) ?? [];
  const hour = Number(hours);
  if (!(half ? hour >= 1 && hour <= 12 : hour <= 23)) return null;
  return (half ? (hour % 12) + (half.toLowerCase() === 'pm' ? 12 : 0) : hour) * 60 + Number(minutes);
}

/** The end that a page's entry tells, in its text if not otherwise. One that tells none ends as it starts. */
export function calendarMeetingEndMinutes({
  startMinutes,
  endMinutes,
  raw,
}: Pick<CalendarMeeting, 'startMinutes' | 'endMinutes' | 'raw'>): number | null {
  if (startMinutes === null) return null;
  const end = endMinutes ?? calendarMeetingMinutes(TIME_RANGE.exec(raw)?.[1] ?? '');
  if (end === null) return startMinutes;
  return end > startMinutes ? end : end + DAY_MINUTES;
}

export function minuteOfDay(instant: number, timeZone = systemCalendarTimeZone()): number {
  return Math.floor(wallTimeAt(instant, timeZone) / 60_000) % DAY_MINUTES;
}

/** Meetings by their start; what lasts all day comes last. */
export function inOrder(meetings: readonly CalendarMeeting[]): CalendarMeeting[] {
  const start = ({ startMinutes }: CalendarMeeting) => startMinutes ?? DAY_MINUTES;
  return meetings.toSorted((one, other) => start(one) - start(other));
}

/** The meeting that comes next. What lasts all day is that only when no timed meeting is left. */
export function nextUpcomingCalendarMeeting(
  meetings: readonly CalendarMeeting[],
  { dayOffset, now, timeZone, productPolicy }: NextMeetingOptions,
): CalendarMeeting[] {
  const ordered = inOrder(meetings);
  if (dayOffset > 0 || ordered.length === 0) return ordered.slice(0, 1);
  const policy = productPolicy?.requireFeatureProductPolicy('calendarSelection');
  const earliestEnd = minuteOfDay(now, timeZone) - (policy?.promotionWindowMinutes ?? 0);
  const isAhead = ({ startMinutes, endMinutes }: CalendarMeeting) =>
    startMinutes === null || (endMinutes ?? startMinutes) >= earliestEnd;
  return ordered.filter(isAhead).slice(0, 1);
}

export function dayResult(meetings: CalendarMeeting[]): CalendarMeetingsResult {
  const { length } = meetings;
  const message = length
    ? `Found ${length} meeting${length === 1 ? '' : 's'} for this day.`
    : 'No meetings were found for this day.';
  return { ok: true, action: READ_MEETINGS, presentation: 'inline', scope: 'day', meetings, message };
}

export function nextMeetingResultFromDay(
  day: CalendarMeetingsResult,
  options: NextMeetingOptions,
): CalendarMeetingsResult {
  const meetings = nextUpcomingCalendarMeeting(day.meetings ?? [], { timeZone: day.timeZone, ...options });
  const [next] = meetings;
  const message = next
    ? `Next meeting: ${next.title}${momentOf(next)}.`
    : 'No upcoming meetings were found today.';
  return { ...day, meetings, scope: 'next', message };
}

export const hasTimedMeeting = ({ meetings = [] }: CalendarMeetingsResult) =>
  meetings.some(({ startMinutes }) => startMinutes !== null);

export function nextMeetingTomorrow(
  today: CalendarMeetingsResult,
  next: CalendarMeeting,
): CalendarMeetingsResult {
  const moment = momentOf(next);
  const noneToday = today.meetings?.length ? '' : 'No more meetings today. ';
  return {
    ...today,
    meetings: [{ ...next, time: `Tomorrow${moment}` }],
    message: `${noneToday}Next meeting: ${next.title}, tomorrow${moment}.`,
  };
}

/** What later steps of a task go by: to the person, the meetings themselves are shown. */
export function withAgenda(result: CalendarMeetingsResult): CalendarMeetingsResult {
  const { ok, scope, meetings = [], date } = result;
  if (!ok || (meetings.length === 0 && !date)) return result;
  const details = { meetings: meetings.map(placeAndGuests) };
  if (scope !== 'day') return { ...result, output: details };
  // Two days may be asked for at once, and stand one after the other in the answer.
  const lines = [
    date && `${dayLabel(date)}:`,
    ...(meetings.length > 0 ? meetings.map(agendaLine) : ['No meetings']),
  ];
  return { ...result, output: { message: lines.filter(Boolean).join('\n'), ...details } };
}

/**
 * A meeting's place and guests, for a question about them. A place that is a link lets anybody in, and stays
 * out of what is told. What could not be read is named: left out, it would pass for a meeting without guests.
 */
function placeAndGuests({ title, location, raw, attendees }: CalendarMeeting) {
  const guests = attendees
    ?.filter(({ self }) => !self)
    .map(({ email, displayName, responseStatus }) => ({ email, name: displayName, answer: responseStatus }));
  // An entry of the page has its place somewhere in its text.
  const place =
    location === undefined ? { entry: isLink(raw) ? NOT_READ : raw } : { place: placeOf(location) };
  return { title, ...place, guests: guests ?? NOT_READ };
}

const placeOf = (location: string | null) => (location && isLink(location) ? 'online' : location);

/** Also one without its scheme, such as meet.example/abc. */
const isLink = (text: string) => /:\/\/|\.\p{L}+\//u.test(text);

const dayLabel = (date: string) =>
  new Date(date).toLocaleDateString('en-US', {
    timeZone: 'UTC',
    weekday: 'long',
    month: 'long',
    day: 'numeric',
  });

/**
 * A meeting in a line of the agenda, without its place, which may be a link that lets anybody in: the text may go to
 * others.
 */
function agendaLine({ time, startMinutes, endMinutes, title }: CalendarMeeting): string {
  const isSpan = /^\d/.test(time) && endMinutes !== null && endMinutes !== startMinutes;
  const span = isSpan ? `${time} – ${clockLabel(endMinutes)}` : time || 'All day';
  return `- ${span}: ${title}`;
}

/** The time of a meeting as a sentence goes on with it: " at 9:30 AM", " until 12:30 AM", " all day". */
function momentOf({ time }: CalendarMeeting): string {
  if (!time) return '';
  return /^\d/.test(time) ? ` at ${time}` : ` ${time.replace('All', 'all')}`;
}

/** A time as the calendar's interface gives it, whichever way it was read. */
export function clockLabel(minutes: number | null): string {
  const time = { timeZone: 'UTC', timeStyle: 'short' } as const;
  return minutes === null ? 'All day' : new Date(minutes * 60_000).toLocaleTimeString('en-US', time);
}

/** A time on the 24-hour clock; empty for what has none. */
export function clockText(minutes: number | null): string {
  return minutes === null ? '' : new Date(minutes * 60_000).toISOString().slice(11, 16);
}
