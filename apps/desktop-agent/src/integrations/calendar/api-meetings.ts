// The meetings of a day, read with the Google grant.

import { textOf } from '#shared/checks.ts';
import type { CalendarMeeting, CalendarMeetingsResult } from '#shared/integrations/calendar.ts';
import { canReadCalendar } from '#shared/integrations/google.ts';
import { systemCalendarTimeZone } from '#shared/local-time.ts';
import type { TaskInputs } from '#shared/turns/plan.ts';
import { meetingJoinUrlFromText } from '#shared/web/meeting-links.ts';
import { throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import {
  type AccessFailure,
  type AccessNeed,
  type GoogleAccount,
  isAccessFailure,
} from '../google/account.ts';
import { GOOGLE_CALENDAR_NOT_CONFIGURED, GOOGLE_WORKSPACE_DISABLED } from '../google/oauth-config.ts';
import { googleWorkspaceHasPermissions } from '../google/permissions.ts';
import { type GoogleReply, googleFailureText } from '../google/request.ts';
import { type CalendarEvent, type CalendarEvents, isDeclined, videoLinks } from './events.ts';
import { clockText, dayResult, minuteOfDay, nextMeetingResultFromDay, READ_MEETINGS } from './meetings.ts';
import {
  calendarEndpointInstant,
  canonicalGoogleCalendarTimeZone,
  type DayBounds,
  googleCalendarDayBounds,
  isKnownTimeZone,
} from './zoned-time.ts';

/**
 * The three methods differ in how they refuse. The first turns refusals and failed reads into a
 * result with `ok: false`. The second answers `available: false` where access is lacking and
 * throws on other failures. The third only looks at the account's status and reads no events.
 */
export interface CalendarApi {
  /**
   * Reads a day's meetings with the grant. Inputs: `dayOffset`, `scope`, `timeZone`. Without a grant it begins a
   * sign-in.
   */
  getGoogleCalendarMeetingsWithApi(
    inputs: TaskInputs,
    options?: { readonly preferMcp?: boolean; readonly now?: number },
  ): Promise<CalendarMeetingsResult>;
  /** A whole local day from the grant that there is. It never begins a sign-in. */
  readGoogleCalendarDay(date: Date): Promise<CalendarDay>;
  /** What a task says while the calendar may not be read; null when it may, or when no sign-in can be offered. */
  calendarReadAuthorizationRequirement(): Promise<CalendarMeetingsResult | null>;
}

/**
 * An empty `meetings` list means that the whole day was read and nothing takes place. A read that
 * failed or stopped early is thrown instead, so it can't be mistaken for a free day.
 */
export type CalendarDay =
  | { readonly available: false }
  | { readonly available: true; readonly meetings: CalendarMeeting[]; readonly accountEmail: string | null };

const LOGIN_REQUIRED = 'google_calendar_login_required';
const MEETING_LINK =
  /https:\/\/(?:meet\.google\.com\/[a-z0-9-]+|(?:[\w-]+\.)*zoom\.us\/j\/\d+(?:\?pwd=[\w.-]*\w)?|teams\.microsoft\.com\/l\/meetup-join\/[^\s<>"]+|(?:[\w-]+\.)*webex\.com\/[^\s<>"]+)/i;

export function createCalendarApi(account: GoogleAccount, calendar: CalendarEvents): CalendarApi {
  // Null stands for no grant as well as for a grant without either calendar permission; both
  // callers treat the two alike. The grant's address travels along, because it later decides which
  // events count as declined.
  async function readingNeed(): Promise<(AccessNeed & { expectedAccountEmail: string | null }) | null> {
    const grant = await account.readGrant();
    // The order matters: a grant that holds both permissions is used as `calendar_read`, and
    // `calendar` is named only where the first is lacking.
    const permission = (['calendar_read', 'calendar'] as const).find((id) =>
      googleWorkspaceHasPermissions(grant, [id]),
    );
    return grant && permission
      ? { permissions: [permission], readOnly: true, expectedAccountEmail: grant.email }
      : null;
  }

  // The configuration is checked before the grant, so that no sign-in is offered where the API is
  // disabled, replaced by the browser or not configured. The inputs are looked at only once there
  // is a grant.
  async function readMeetings(
    inputs: TaskInputs,
    preferMcp: boolean,
    now: number,
  ): Promise<CalendarMeetingsResult> {
    const { mode, configured } = account.config();
    if (mode === 'disabled') return GOOGLE_WORKSPACE_DISABLED;
    if (mode === 'browser_fallback') return { ok: false, available: false, fallback: true };
    if (!configured) return GOOGLE_CALENDAR_NOT_CONFIGURED;
    const need = await readingNeed();
    if (!need) {
      // The offer is spread last into the result, so whatever fields it brings take precedence
      // over `ok` and `reason`.
      const offer = await account.offerSignIn(
        ['calendar_read'],
        'Connect Google Calendar before loading meetings.',
      );
      return { ok: false, reason: LOGIN_REQUIRED, ...offer };
    }

    // Anything that isn't a number becomes today, and the rest is cut to whole days from 0 to 30:
    // “2.9” gives 2, “soon” gives 0, -3 gives 0 and 45 gives 30.
    const dayOffset = Math.min(30, Math.max(0, Math.trunc(Number(inputs.dayOffset)) || 0));
    // The name is made canonical before it is checked, and the same canonical name then serves the
    // day's bounds, the request and the clock times.
    const timeZone = canonicalGoogleCalendarTimeZone(textOf(inputs.timeZone) || systemCalendarTimeZone());
    if (!isKnownTimeZone(timeZone)) {
      const message = `Google Calendar cannot use the time zone “${timeZone}”.`;
      return { ok: false, reason: 'google_calendar_timezone_invalid', message };
    }
    const day = googleCalendarDayBounds(dayOffset, timeZone, now);
    const email = need.expectedAccountEmail;
    const session = preferMcp ? await calendar.calendarMcpSession(email) : null;
    // A rejection becomes null here, and a cancelled request may be among them. The check for
    // cancellation therefore has to come before null is read as “not reached”, or a stopped task
    // would be told to check its connection.
    const listing = await calendar.listEvents({ ...day, need, timeZone, session }).catch(() => null);
    throwIfRequestCancelled();
    if (!listing) return NOT_REACHED;
    if (!listing.ok) return failedRead(listing.failure);

    // Events are filtered before they are converted, so `dayResult` sees only what takes place on
    // this day. `listing.source` names the way the events came, in both `source` and
    // `extraction.method`.
    const result = {
      ...dayResult(
        listing.events
          .filter((event) => takesPlace(event, day, email))
          .map((event) => googleCalendarApiMeeting(event, day, timeZone)),
      ),
      source: `google_calendar_${listing.source}`,
      preview: null,
      accountCount: 1,
      accounts: email ? [email] : [],
      extraction: { method: `google-calendar-${listing.source}`, accountCount: 1 },
      date: day.date,
      timeZone,
    };
    // The full day is built first and then narrowed, with the same `now` that fixed the day's
    // bounds, so both agree on which day it is around midnight.
    return inputs.scope === 'next' ? nextMeetingResultFromDay(result, { dayOffset, now }) : result;
  }

  return Object.freeze({
    // What `readMeetings` returns is spread last, so its `available: false` for the browser
    // fallback replaces the `true` given here.
    getGoogleCalendarMeetingsWithApi: async (inputs, { preferMcp = false, now = Date.now() } = {}) => ({
      available: true,
      action: READ_MEETINGS,
      ...(await readMeetings(inputs, preferMcp, now)),
    }),

    // Any instant of the wanted day will do, since the bounds are those of the local day around
    // it, with offset 0. Unlike `readMeetings`, it lets a rejection of `listEvents` through to the
    // caller.
    async readGoogleCalendarDay(date) {
      const need = account.googleWorkspaceApisDisabled() ? null : await readingNeed();
      if (!need) return { available: false };
      const timeZone = systemCalendarTimeZone();
      const day = googleCalendarDayBounds(0, timeZone, date.getTime());
      // Ten pages of 100 bound the read at 1,000 entries. A listing cut short has to be refused
      // below, as its missing meetings would otherwise look like free time.
      const listing = await calendar.listEvents({ ...day, need, pageSize: 100, mostPages: 10 });
      if (!listing.ok) {
        const { failure } = listing;
        // A refused grant is answered like a missing one. The access failure is tested first
        // because only the other kind of failure is known to carry an HTTP `status`.
        if (isAccessFailure(failure) || [401, 403].includes(failure.status)) return { available: false };
        throw new Error('Calendar API details are unavailable. Try again.');
      }
      if (!listing.complete) {
        throw new Error('Calendar agenda exceeds the supported read limit. Open Calendar to review it.');
      }
      const accountEmail = need.expectedAccountEmail;
      const events = listing.events.filter((event) => takesPlace(event, day, accountEmail));
      const meetings = events.map((event) => {
        // Only the minutes are taken from the converted meeting. The title stays as the event has
        // it, without “Untitled meeting”, and `time` is built from `startMinutes`, so a meeting
        // begun the day before is placed at minute 0.
        const { startMinutes, endMinutes } = googleCalendarApiMeeting(event, day, timeZone);
        const { id: eventId, summary: title, location, description } = event;
        const time = clockText(startMinutes);
        const joinUrl = meetingJoinUrlFromText(...videoLinks(event), location, description);
        return {
          title,
          raw: title,
          eventId,
          time,
          startMinutes,
          endMinutes,
          accountEmail,
          joinUrl,
          location,
        };
      });
      return { available: true, meetings, accountEmail };
    },

    async calendarReadAuthorizationRequirement() {
      const { configured, connected, permissions } = await account.googleCalendarApiStatus();
      // A connected account isn't enough: it may have been granted other permissions than reading
      // the calendar.
      if (!configured || (connected && canReadCalendar(permissions))) return null;
      return {
        ok: false,
        action: READ_MEETINGS,
        presentation: 'conversation',
        reason: LOGIN_REQUIRED,
        needsUserInput: true,
        requiredPermissions: ['calendar_read'],
        loginService: 'Google Calendar',
        message:
          'I need permission to read your Calendar before I can check your meetings. Select Connect Calendar to grant access. I’ll continue once it’s connected.',
      };
    },
  } satisfies CalendarApi);
}

/**
 * Frozen because every failed connection hands out this one object. It is declared below its user,
 * which works since it is read only when a method runs, after the module has loaded.
 */
const NOT_REACHED: CalendarMeetingsResult = Object.freeze({
  ok: false,
  retryable: true,
  reason: 'google_calendar_api_failed',
  message: 'Google Calendar could not be reached. Check your connection, then try again.',
});

/**
 * Access failures and a 401 ask for a new sign-in; any other reply is called retryable and carries
 * Google's own words where there are some.
 */
function failedRead(failure: GoogleReply | AccessFailure): CalendarMeetingsResult {
  const signIn = {
    needsUserInput: true,
    requiredPermissions: ['calendar_read'],
    loginService: 'Google Calendar',
    message:
      'Google Calendar needs to be connected again before I can check your meetings. I’ll continue once it’s connected.',
  };
  // `signIn` comes last, so its message replaces the one that the failure may bring, while the
  // failure's other fields stay.
  if (isAccessFailure(failure)) return { ...failure, ...signIn };
  if (failure.status === 401) {
    return { ok: false, reason: 'google_calendar_authorization_expired', needsLogin: true, ...signIn };
  }
  const said = googleFailureText(failure);
  const message = `Google Calendar could not load meetings${said ? `: ${said}` : '.'}`;
  return { ok: false, retryable: true, reason: 'google_calendar_api_failed', message };
}

/**
 * Whether a meeting takes place for this person, on this day. Google takes the days of a calendar in its own time zone,
 * and so gives all-day events of the day before or after, too.
 */
function takesPlace(event: CalendarEvent, { date }: DayBounds, accountEmail: string | null): boolean {
  const { status, eventType, start, end } = event;
  // Where somebody works that day is an entry of its own, and no meeting.
  if (status === 'cancelled' || eventType === 'workingLocation' || isDeclined(event, accountEmail))
    return false;
  // The listing was already asked for with the day's bounds, so timed events need no further check
  // of the date.
  if (start.dateTime) return true;
  // Dates written as year, month and day sort correctly as text, and an all-day event's end date
  // is the first day after it. For 2024-05-10, an event from the 9th to the 10th is out, and one
  // from the 10th to the 11th is in.
  return start.date !== undefined && start.date <= date && !(end.date && end.date <= date);
}

function googleCalendarApiMeeting(event: CalendarEvent, day: DayBounds, timeZone: string): CalendarMeeting {
  const allDay = !event.start.dateTime;
  // All-day events have no instants: NaN becomes null, and so their minutes, clock times and
  // `endAt` stay null. A time that can't be read takes the same path.
  const [start = null, end = null] = [event.start, event.end]
    .map((time) => (allDay ? Number.NaN : calendarEndpointInstant(time, timeZone)))
    .map((instant) => (Number.isNaN(instant) ? null : new Date(instant)));
  const clock = (instant: Date) => instant.toLocaleTimeString('en-US', { timeZone, timeStyle: 'short' });
  /**
   * The minutes of an instant on the day. A meeting may have begun the day before, and may end on a later
   * one.
   */
  const minutes = (instant: Date | null) => {
    if (!instant) return null;
    // Minutes run on past 1440 after midnight, so that an end never comes before its start. An end
    // at 1:30 the next morning is 1440 + 90 = 1530, where the clock alone would give 90. A start
    // before the day counts as 0.
    const beyond = instant.getTime() - Date.parse(day.timeMax);
    if (beyond >= 0) return 1440 + Math.floor(beyond / 60_000);
    return instant.getTime() < Date.parse(day.timeMin) ? 0 : minuteOfDay(instant.getTime(), timeZone);
  };

  const title = event.summary || 'Untitled meeting';
  const time = start ? timeOnDay(start, end, day, clock) : 'All day';
  const joinUrl = googleCalendarApiJoinUrl(event);
  // `raw` keeps the real clock times of both ends, even where `time` says “until” or “All day”.
  const span = start && end ? `${clock(start)} – ${clock(end)}` : time;
  return {
    id: event.id || null,
    title,
    time,
    raw: [span, title, event.location, joinUrl].filter(Boolean).join(' · '),
    location: event.location || null,
    joinUrl,
    htmlLink: isHttps(event.htmlLink) ? event.htmlLink : null,
    startAt: allDay ? event.start.date : (start?.toISOString() ?? null),
    endAt: end?.toISOString() ?? null,
    startMinutes: minutes(start),
    endMinutes: start && minutes(end),
    allDay,
    attendees: event.attendees
      .filter(({ email }) => email)
      .map(({ email, displayName, responseStatus, self }) => ({
        email: email.toLowerCase(),
        displayName: displayName || null,
        responseStatus: responseStatus || null,
        self,
      })),
  };
}

/**
 * When a meeting is, as the day shows it. The start of one that has begun the day before would read as this
 * evening's.
 */
function timeOnDay(start: Date, end: Date | null, day: DayBounds, clock: (instant: Date) => string): string {
  // For a meeting from 11 PM yesterday, an end at 1 AM today gives “until 1:00 AM”. If it ends at
  // the day's close or later, or has no known end, it fills the day and reads “All day”.
  if (start.getTime() >= Date.parse(day.timeMin)) return clock(start);
  return end && end.getTime() < Date.parse(day.timeMax) ? `until ${clock(end)}` : 'All day';
}

function googleCalendarApiJoinUrl({ hangoutLink, conferenceData, location, description }: CalendarEvent) {
  // Links in free text come last, after the event's own link and its conference entries. `isHttps`
  // then passes over entries such as `tel:` numbers, and the first web address wins.
  const written = [location, description].map((text) => MEETING_LINK.exec(text)?.[0]);
  return [hangoutLink, ...conferenceData.entryPoints.map(({ uri }) => uri), ...written].find(isHttps) ?? null;
}

/**
 * `URL.parse` gives null for malformed text where `new URL` would throw, so one bad link can't
 * fail the whole day.
 */
const isHttps = (address = '') => URL.parse(address)?.protocol === 'https:';
