// The meetings of a day, read from Calendar's own page in the built-in browser; and whether it is signed in there.
import type { Page } from 'playwright-core';

import { projectCalendarBrowserMeetings } from '#shared/ai/evidence/calendar-meetings.ts';
import { membersOf } from '#shared/checks.ts';
import {
  type CalendarMeeting,
  type CalendarMeetingsResult,
  localDateKey,
} from '#shared/integrations/calendar.ts';
import { systemCalendarTimeZone } from '#shared/local-time.ts';
import { meetingJoinUrlFromText } from '#shared/web/meeting-links.ts';
import {
  type BrowserAutomation,
  openAddress,
  pauseUnlessCancelled,
  whileRendering,
} from '../../browser/contract.ts';
import {
  getRequestCancellationSignal,
  throwIfRequestCancelled,
} from '../../execution/request-cancellation.ts';
import type { HostedAI } from '../../hosted/ai/hosted-ai.ts';
import type { BrowserRuntime, BrowserRuntimes } from '../../runtime/browser-runtimes.ts';
import { calendarUrlOfSlot, GOOGLE } from '../google/addresses.ts';
import {
  type CalendarBrowserEvent,
  collectCalendarBrowserEvidence,
  readCalendarMeetingDetails,
  verifyEmptyCalendarBrowserDay,
} from './calendar.in-page.ts';
import {
  calendarMeetingEndMinutes,
  clockLabel,
  dayResult,
  inOrder,
  minuteOfDay,
  nextMeetingResultFromDay,
  READ_MEETINGS,
} from './meetings.ts';
import type { CalendarRead } from './service.ts';

export interface CalendarPageTools {
  readonly ai: Pick<HostedAI, 'requestAIOperation'>;
  readonly browser: Pick<BrowserRuntimes, 'createPage'>;
  readonly operations: () => BrowserAutomation['browserPageOperations'];
}

export type CalendarPage = ReturnType<typeof createCalendarPage>;

const LOCK_WAIT_MS = 15_000;
const RENDERING = { looks: 40, everyMs: 200 };
const DETAILS = { mostEntries: 12, timeoutMs: 1500 };
/**
 * How long to rest after a probe. The widget asks every few seconds while a sign-in is open, and a probe
 * loads a whole page.
 */
const PROBE_REST_MS = 20_000;

export function createCalendarPage({ ai, browser, operations }: CalendarPageTools) {
  let nextProbeAt = 0;

  /**
   * Does something on a page of Calendar that is its own, unseen and closed afterwards: the user's Calendar
   * tab is never moved.
   */
  async function onCalendarPage<Result>(
    browserRuntime: BrowserRuntime,
    work: (page: Page) => Promise<Result>,
  ) {
    const page = await browser.createPage(browserRuntime, { owner: 'task' });
    try {
      const signal = AbortSignal.timeout(LOCK_WAIT_MS);
      return await operations().run(page, () => whileRendering(page, work), { signal });
    } finally {
      await page.close().catch(() => {});
    }
  }

  async function readMeetings(
    browserRuntime: BrowserRuntime,
    read: CalendarRead,
  ): Promise<CalendarMeetingsResult> {
    const { dayOffset, accountSlots, scope } = read;
    const date = localDateKey(Date.now(), dayOffset);
    const days = await onCalendarPage(browserRuntime, async (page) => {
      const found: (CalendarMeeting[] | null)[] = [];
      for (const slot of accountSlots.length > 0 ? accountSlots : [undefined]) {
        const route = `r/day/${date.split('-').map(Number).join('/')}`;
        await openAddress(browserRuntime, page, new URL(calendarUrlOfSlot(slot, route)));
        if (showsCalendar(page)) found.push(await readDay(page, date, read));
      }
      return found;
    });

    const failure = { ok: false, action: READ_MEETINGS } as const;
    if (days.length === 0) return { ...failure, ...signInRequest() };
    if (!days.every((day) => day !== null)) {
      const message = 'I couldn’t read the meetings on the Calendar page. Open Calendar and try again.';
      return { ...failure, reason: 'calendar_structured_evidence_unavailable', message };
    }
    // Google answers a slot that nobody is signed in to with the first account.
    const meetings = [
      ...new Map(days.flat().map((meeting) => [meeting.eventId ?? meeting.raw, meeting])).values(),
    ];
    const result = {
      ...dayResult(inOrder(meetings)),
      title: 'Google Calendar',
      source: 'browser',
      accountCount: days.length,
      date,
    };
    return scope === 'next' ? nextMeetingResultFromDay(result, { dayOffset, now: Date.now() }) : result;
  }

  /** The meetings that a page shows. Null where it proves neither any nor an empty day. */
  async function readDay(page: Page, date: string, read: CalendarRead): Promise<CalendarMeeting[] | null> {
    const events = await renderedEvents(page, date);
    if (!events?.length) return events && [];
    const meetings = read.allowSemanticExtraction
      ? await interpret(events, date)
      : structuredMeetings(events);
    if (!meetings || read.background) return meetings;
    const detailed: CalendarMeeting[] = [];
    for (const [index, meeting] of meetings.entries()) {
      detailed.push(index < DETAILS.mostEntries ? await withDetails(page, meeting) : meeting);
    }
    return detailed;
  }

  /** Has the hosted AI read the entries. The page's own ids and timestamps stay on the device. */
  async function interpret(
    captured: readonly CalendarBrowserEvent[],
    date: string,
  ): Promise<CalendarMeeting[]> {
    const events = captured.map((event, index) => ({ ...event, id: `event-${index}` }));
    const facts = {
      date,
      timeZone: systemCalendarTimeZone(),
      events: events.map(({ id, text }) => ({ id, text })),
    };
    const result = await ai.requestAIOperation('extractCalendarBrowserMeetings', facts);
    if (membersOf(result).ok !== true) throw new Error('Calendar interpretation is unavailable. Try again.');
    return projectCalendarBrowserMeetings(result, events).flatMap(({ id, ...found }) =>
      events.filter((event) => event.id === id).map((event) => localMeeting(event, found)),
    );
  }

  async function checkGoogleCalendarConnection(browserRuntime: BrowserRuntime, probeSession: boolean) {
    const tabs = browserRuntime.context.pages();
    const isSigningIn = tabs.some((tab) => URL.parse(tab.url())?.hostname === GOOGLE.issuer);
    const mayProbe = probeSession && !isSigningIn && Date.now() >= nextProbeAt;
    return tabs.some(showsCalendar) || (mayProbe && (await probe(browserRuntime)));
  }

  async function probe(browserRuntime: BrowserRuntime): Promise<boolean> {
    nextProbeAt = Date.now() + PROBE_REST_MS;
    const isSignedIn = await onCalendarPage(browserRuntime, async (page) => {
      await openAddress(browserRuntime, page, new URL(calendarUrlOfSlot(undefined, 'r')));
      return showsCalendar(page);
    }).catch(() => false);
    if (isSignedIn) nextProbeAt = 0;
    return isSignedIn;
  }

  return Object.freeze({ readMeetings, checkGoogleCalendarConnection });
}

/** Whether a page shows the calendar. Who is not signed in is sent away from these addresses. */
export function showsCalendar(page: Page): boolean {
  const url = URL.parse(page.url());
  return url?.hostname === GOOGLE.calendarHost && /^\/calendar\/(?:u\/\d+\/)?r(?:\/|$)/.test(url.pathname);
}

export function signInRequest() {
  return {
    reason: 'browser_login_required',
    needsLogin: true,
    needsUserInput: true,
    loginService: 'Google Calendar',
    url: GOOGLE.calendarLogin,
    message: 'Sign in to Google Calendar, and I’ll go on from there.',
  } as const;
}

/** The entries once two looks agree on them; none for a day that is proven empty, null when neither comes about. */
async function renderedEvents(page: Page, date: string): Promise<CalendarBrowserEvent[] | null> {
  let before = 'null';
  for (let look = 0; look < RENDERING.looks; look++) {
    const events = await page.evaluate(collectCalendarBrowserEvidence);
    const isDrawn = events.length > 0 || (await page.evaluate(verifyEmptyCalendarBrowserDay, date));
    const seen = JSON.stringify(isDrawn ? events : null);
    if (isDrawn && seen === before) return events;
    before = seen;
    await pauseUnlessCancelled(RENDERING.everyMs, getRequestCancellationSignal());
  }
  return null;
}

/**
 * The meetings as they can be read without the hosted AI: from their own timestamps. Null where one has none,
 * as the others would pass for the whole day.
 */
function structuredMeetings(events: readonly CalendarBrowserEvent[]): CalendarMeeting[] | null {
  const meetings = events.flatMap((event) => {
    const stamp = event.dateTime ?? '';
    const instant = /^\d{4}-\d\d-\d\d(?:T\d\d:\d\d.*)?$/.test(stamp) ? Date.parse(stamp) : Number.NaN;
    if (!event.eventId || Number.isNaN(instant)) return [];
    const startMinutes = stamp.includes('T') ? minuteOfDay(instant) : null;
    return [localMeeting(event, { title: event.text, startMinutes, endMinutes: null })];
  });
  return meetings.length === events.length ? meetings : null;
}

function localMeeting(
  { text: raw, eventId }: CalendarBrowserEvent,
  found: Pick<CalendarMeeting, 'title' | 'startMinutes' | 'endMinutes'>,
): CalendarMeeting {
  const endMinutes = calendarMeetingEndMinutes({ ...found, raw });
  return {
    ...found,
    raw,
    eventId,
    time: clockLabel(found.startMinutes),
    endMinutes,
    joinUrl: meetingJoinUrlFromText(raw),
  };
}

/** Adds what only an entry's details tell: opens them, and closes them again. */
async function withDetails(page: Page, meeting: CalendarMeeting): Promise<CalendarMeeting> {
  if (!meeting.eventId) return meeting;
  const id = JSON.stringify(meeting.eventId);
  const details = page.locator('[role="dialog"]:visible').last();
  const wait = { timeout: DETAILS.timeoutMs };
  try {
    // Details that did not close would give their link to the next entry.
    await details.waitFor({ ...wait, state: 'hidden' });
    await page.locator(`[data-eventid=${id}], [data-eventchip=${id}]`).first().click(wait);
    const { values, guests } = await details.evaluate(readCalendarMeetingDetails, undefined, wait);
    await page.keyboard.press('Escape');
    return {
      ...meeting,
      joinUrl: meeting.joinUrl ?? meetingJoinUrlFromText(...values),
      // A page that lists nobody may only be built otherwise: then nobody can say who comes.
      ...(guests.length > 0 && {
        attendees: guests.map(({ email, name }) => ({
          email,
          displayName: name,
          responseStatus: null,
          self: false,
        })),
      }),
    };
  } catch {
    throwIfRequestCancelled();
    return meeting;
  }
}
