// What makes a draft an invitation. Nothing is filled in here: defaults are the hosted service's to give.
import type { SettledInvite } from '#shared/ai/replies/forms.ts';
import { isIntegerWithin, textOf, type UnreadMembers } from '#shared/checks.ts';
import { systemCalendarTimeZone } from '#shared/local-time.ts';
import { listedEmailAddresses } from '#shared/text/email-address.ts';
import { calendarEndpointInstant, canonicalGoogleCalendarTimeZone, type EventTime } from './zoned-time.ts';

export const SEND_INVITE = 'send_calendar_invite';

/** The details of an invitation as they came. */
export type InviteDraft = UnreadMembers<SettledInvite>;

export interface CalendarInviteFields {
  readonly title: string;
  readonly attendees: readonly string[];
  readonly description: string;
  readonly durationMinutes: number;
  /** The wall time, held as if it were UTC. */
  readonly start: number;
}

/** When an invitation takes place. Its instants are not numbers for a time that the zone skips or has twice. */
export interface CalendarInviteTiming {
  readonly timeZone: string;
  readonly startsAt: number;
  readonly endsAt: number;
  readonly start: EventTime & { readonly dateTime: string };
  readonly end: EventTime & { readonly dateTime: string };
}

const CLOCK = String.raw`(?<hour>\d{1,2})(?::(?<minute>\d\d)(?::\d\d(?:\.\d+)?)?)?\s*(?<half>[ap]m\b)?(?![\d:])`;
const START_FORMS = [
  new RegExp(String.raw`^(?<year>\d{4})[-/]?(?<month>\d\d)[-/]?(?<day>\d\d)[ T]+${CLOCK}`, 'i'),
  new RegExp(String.raw`^(?<month>\d{1,2})[-/](?<day>\d{1,2})[-/](?<year>\d{2,4})\s+${CLOCK}`, 'i'),
];

/** The guests of an invitation. None at all when one of them is no address. */
export function calendarInviteAttendees({ attendees }: InviteDraft): string[] {
  const addresses = listedEmailAddresses(textOf(attendees));
  return [...new Map(addresses.map((address) => [address.toLowerCase(), address])).values()];
}

/**
 * "No description, please": a plan that has none may just as well leave the earlier one as it is, so the person's own words
 * decide.
 */
export const refusesDescription = (words: unknown): boolean =>
  /(?<!\p{L})(?:no|without(?: an?| the| any)?|(?:remove|delete|drop|clear|leave out|take out)(?: the| my)?|keine?|ohne|sans|sin|senza|sem) (?:description|beschreibung|descripción|descrizione|descrição)(?!\p{L})/iu.test(
    textOf(words),
  );

/** The wall time of "2025-03-14 09:30" or "3/14/25 2:30 PM". Words such as "tomorrow" are not understood. */
export function parseCalendarInviteStart(text: unknown): number | null {
  const found = START_FORMS.map((form) => form.exec(textOf(text).trim())?.groups).find(Boolean);
  if (!found) return null;
  const [year = 0, month = 0, day = 0, hour = 0, minute = 0] = ['year', 'month', 'day', 'hour', 'minute'].map(
    (part) => Number(found[part] ?? 0),
  );
  const half = found.half?.toLowerCase();
  const hours = half === 'am' && hour === 12 ? 0 : hour + (half === 'pm' && hour !== 12 ? 12 : 0);
  const time = new Date(Date.UTC(year < 100 ? year + 2000 : year, month - 1, day, hours, minute));
  const exists = hours < 24 && minute < 60 && time.getUTCMonth() === month - 1 && time.getUTCDate() === day;
  return exists ? time.getTime() : null;
}

export function calendarInviteDraftFields(task: InviteDraft): CalendarInviteFields | null {
  const title = textOf(task.title).trim();
  const attendees = calendarInviteAttendees(task);
  const start = parseCalendarInviteStart(task.startsAt);
  const durationMinutes = Number(task.durationMinutes);
  if (!title || attendees.length === 0 || start === null || !isIntegerWithin(durationMinutes, 1, 1440))
    return null;
  return { title, attendees, description: textOf(task.description).trim(), start, durationMinutes };
}

export function calendarInviteTimeZone({ timeZone, timezone, startsAt }: InviteDraft): string {
  const named = /\(([a-z_+-]+\/[\w+./-]+)\)\s*$/i.exec(textOf(startsAt))?.[1];
  return canonicalGoogleCalendarTimeZone(textOf(timeZone || timezone || named)) || systemCalendarTimeZone();
}

/** An invitation whose time is on the user's own clock, as a task's inputs. */
export const inputsOf = ({
  title,
  description,
  attendees,
  start,
  durationMinutes,
}: CalendarInviteFields) => ({
  title,
  description,
  attendees: attendees.join(', '),
  startsAt: new Date(start).toISOString().slice(0, 16).replace('T', ' '),
  timeZone: systemCalendarTimeZone(),
  durationMinutes,
});

/** The times of a meeting. It lasts its minutes, also where the clocks change in it. */
export function calendarInviteEventTiming(
  task: InviteDraft,
  { start, durationMinutes }: CalendarInviteFields,
): CalendarInviteTiming {
  const timeZone = calendarInviteTimeZone(task);
  const [, utc, hours, minutes] =
    /(?<=[\d\s])(z)$|([+-]\d\d):?(\d\d)$/i.exec(textOf(task.startsAt).trim()) ?? [];
  const offset = utc ? 'Z' : hours ? `${hours}:${minutes}` : '';
  const length = durationMinutes * 60_000;
  const written = (wallTime: number) => ({
    dateTime: new Date(wallTime).toISOString().slice(0, 19) + offset,
  });
  const startsAt = calendarEndpointInstant(written(start), timeZone);
  const span = { timeZone, startsAt, endsAt: startsAt + length };
  if (offset || Number.isNaN(startsAt))
    return { ...span, start: written(start), end: written(start + length) };
  const exact = (instant: number) => ({ dateTime: new Date(instant).toISOString(), timeZone });
  return { ...span, start: exact(startsAt), end: exact(span.endsAt) };
}
