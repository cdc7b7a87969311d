// What the calendar's controls say in each of its states.

import type { CalendarMeeting, CalendarMeetingsResult } from '#shared/integrations/calendar.ts';
import { pluralize } from '#shared/text/pluralize.ts';
import type { CalendarCard, MeetingView } from '../../../contracts/providers/calendar.ts';
import {
  meetingJoinUrl,
  meetingStartMinutes,
  upcomingCalendarMeetings,
} from '../../../page/utilities/calendar-utils.ts';
import { formatMeetingDuration, formatMinutes } from '../../../page/utilities/time-utils.ts';
import { feature } from '../../core/registry.ts';
import { surfaceState } from '../../core/surface-state.ts';

/**
 * The offset from today in days, which also serves as the index into the words below.
 */
export type Day = 0 | 1;

/** Why a day could not be loaded, as the runtime says it. */
export interface CalendarFailure {
  readonly message?: string;
  readonly code?: unknown;
  readonly reason?: unknown;
  readonly authRequired?: unknown;
}

const DAY_WORDS = ['today', 'tomorrow'] as const;
const DAY_NAMES = ['Today', 'Tomorrow'] as const;

export const calendarControls = () => surfaceState('calendar');

export function say(id: Parameters<ReturnType<typeof calendarControls>['patch']>[0], children: string): void {
  calendarControls().patch(id, { children });
}

/** Sets the calendar's button in the sidebar. Without a label, screen readers read what it shows. */
function showInSidebar(status: string, label?: string, title = 'Google Calendar'): void {
  say('sidebar-calendar-status', status);
  calendarControls().patch('sidebar-calendar', { 'aria-label': label, title });
}

/**
 * Home only ever shows today, so a card for tomorrow goes to the popover alone. `onHome` is for
 * the case where the two places word the same state differently.
 */
function showCard(day: Day, card: CalendarCard, onHome = card): void {
  feature('calendarWidget').renderPopover(card);
  if (day === 0) feature('calendarWidget').renderHome(onHome);
}

/**
 * The label names the chosen day and the button the other one: day 1 gives "Later tomorrow" and
 * "Today →".
 */
export function showDayChoice(day: Day): void {
  say('calendar-agenda-label', `Later ${DAY_WORDS[day]}`);
  say('calendar-next-day', `${DAY_NAMES[day ? 0 : 1]} →`);
}

/**
 * Fills the header, the counts, the sidebar button and the cards from one answer. The first
 * meeting still ahead becomes the next one and the rest form the agenda; with none ahead, both
 * places get an empty card.
 */
export function showMeetings(result: CalendarMeetingsResult, day: Day, refreshing = false): void {
  const { meetings = [], accountCount = 1, accounts, selection } = result;
  const promotionWindow = Number(selection?.policy?.promotionWindowMinutes);
  const upcoming = meetingsAhead(meetings, day, promotionWindow);
  const [next, ...later] = upcoming.map(meetingViewModel);
  const dayLabel = DAY_WORDS[day];
  const count = meetings.length;
  // During a refresh, a count of zero isn't yet told as "No events", because the new answer may
  // bring some.
  const events = count || refreshing ? pluralize(count, 'event') : 'No events';
  // One account serves all of Google's apps, so it may have been changed from elsewhere.
  const whose = accountCount > 1 ? count && `${accountCount} accounts` : accounts?.[0];
  // With several accounts and no meetings, `whose` is 0, and the filter below drops it, as it does
  // a missing account name.
  const summary = [`${events} ${dayLabel}`, refreshing ? 'Updating…' : whose];
  say('calendar-header-summary', summary.filter(Boolean).join(' · '));
  // Counts all meetings of the day, while Home's count beside "Up next" has only those ahead. With
  // one meeting over and one to come, this says 2 and Home 1.
  calendarControls().patch('calendar-agenda-count', {
    children: String(count),
    'aria-label': pluralize(count, 'calendar item'),
  });
  if (day === 0) {
    // It stands beside "Up next".
    say('home-calendar-count', String(upcoming.length));
    say('home-calendar-footer-label', `${count ? pluralize(count, 'item') : 'No items'} today`);
  }

  // `later` may be empty here. The status stays 'ready', which the widget words as no other
  // meetings.
  if (next) {
    const label = `${next.time} · ${next.title}`;
    showInSidebar(label, `Open Google Calendar. Next: ${label}.`, `Google Calendar · ${label}`);
    showCard(day, { next, agenda: { status: 'ready', meetings: later, dayLabel } });
    return;
  }
  // Today's list can hold meetings that are all over, which is not the same as a day without any.
  const title = day === 0 && count ? 'No more meetings today' : 'No upcoming meetings';
  const agenda = { status: 'empty', dayLabel } as const;
  showInSidebar('No meetings', `Open Google Calendar. ${title}.`, `Google Calendar · ${title}`);
  showCard(
    day,
    { next: { time: DAY_NAMES[day], title, duration: 'Clear' }, agenda },
    { next: { time: 'Clear', title, duration: 'Today' }, agenda },
  );
}

/**
 * The meetings that are still to be shown. One that has just ended stays until another is under way, which is
 * then the next, as in an answer of the agent.
 */
function meetingsAhead(
  meetings: readonly CalendarMeeting[],
  day: Day,
  promotionWindow: number,
): CalendarMeeting[] {
  // Take 9:48 and a promotion window of 10 minutes, with a meeting that ended at 9:45. If the next
  // starts at 11:00, 660 is more than 588, and the ended one stays first. If another began at
  // 9:45, 585 is not more than 588, and the list without the ended one is returned.
  const now = new Date();
  const shown = upcomingCalendarMeetings(meetings, day === 0, now, promotionWindow);
  // No meeting of tomorrow can be under way, so the comparison with the clock below is for today
  // only.
  if (day !== 0) return shown;
  const notOver = upcomingCalendarMeetings(meetings, true, now, 0);
  // A start of null, as for a meeting without a time of day, never counts as under way.
  const start = notOver[0] ? meetingStartMinutes(notOver[0]) : null;
  return start !== null && start <= now.getHours() * 60 + now.getMinutes() ? notOver : shown;
}

/**
 * The fallbacks use `||`, so empty texts are replaced as well as missing ones. The length and the
 * account are joined if both are there, and "Calendar" stands in if neither is.
 */
function meetingViewModel(meeting: CalendarMeeting): MeetingView {
  return {
    time: meeting.time || '--',
    title: meeting.title || 'Untitled meeting',
    duration: [lengthOf(meeting), meeting.accountEmail].filter(Boolean).join(' · ') || 'Calendar',
    joinUrl: meetingJoinUrl(meeting),
  };
}

function lengthOf({ startMinutes, endMinutes, raw }: CalendarMeeting): string {
  // Of what has no time of day, the text's numbers are no span of time.
  if (startMinutes === null) return '';
  // A page with a 24-hour clock tells the span in a way that the text alone doesn't give away.
  const length = (endMinutes ?? startMinutes) - startMinutes;
  // The text comes first and the numbers only help out: 540 to 570 gives 30 minutes. A missing end
  // makes the length 0, and an end past midnight, such as 1380 to 30, makes it negative; both give
  // no length.
  return formatMeetingDuration(raw) || (length > 0 ? formatMinutes(length) : '');
}

export function showLoading(day: Day): void {
  say('calendar-header-summary', 'Checking Calendar');
  showInSidebar('Checking');
  const next = { time: 'Checking', title: `Loading ${DAY_WORDS[day]}’s schedule`, duration: 'Calendar' };
  showCard(day, { next, agenda: { status: 'loading' } });
}

/** Shows a day that wasn't loaded: nobody has asked for it, and without the hosted AI its page could not be read. */
export function showUnread(day: Day): void {
  say('calendar-header-summary', 'Open Calendar to load meetings');
  say('sidebar-calendar-status', 'Open to load');
  const next = { time: 'Open Calendar in the sidebar', title: 'Meetings not loaded yet', duration: '' };
  showCard(day, { next, agenda: { status: 'error' } });
}

/**
 * Lost access is checked before the code, because a refresh can't help until the account is
 * restored. The failure's own message is shown only when neither special case applies.
 */
export function showFailure({ message, code, authRequired }: CalendarFailure, day: Day): void {
  const time = 'Needs attention';
  // The field is of unknown type, so only a real `true` counts.
  if (authRequired === true) {
    say('calendar-header-summary', 'Schedule paused');
    showInSidebar(
      'Restore access',
      'Open Calendar. Restore account access to load your schedule.',
      'Calendar · Restore account access',
    );
    // This status makes the widget show the recovery text and hide the popover's agenda. The
    // recovery feature is looked up on the click, not when the card is made.
    const agenda = { status: 'recovery', onRecover: () => feature('accountRecovery').open() } as const;
    showCard(day, { next: { time, title: 'Restore account access', duration: '' }, agenda });
    return;
  }
  const agenda = { status: 'error' } as const;
  say('calendar-header-summary', 'Calendar unavailable');
  // Set by the day requests when an answer has meetings but no valid selection.
  if (code === 'PRODUCT_POLICY_UNAVAILABLE') {
    const label = 'Open Calendar. Settings unavailable. Use Refresh to try again.';
    showInSidebar('Needs refresh', label, 'Calendar settings unavailable · Open and Refresh');
    showCard(day, { next: { time, title: 'Calendar unavailable', duration: 'Use Refresh' }, agenda });
    return;
  }
  showInSidebar(
    'Unavailable',
    'Open Calendar. Schedule unavailable. Try Refresh.',
    'Calendar unavailable · Open and Refresh',
  );
  showCard(day, {
    next: { time, title: message || 'Could not fetch Calendar.', duration: 'Calendar' },
    agenda,
  });
}

/**
 * Switches between the connect block and the agenda with its buttons. When connected it leaves
 * Home alone, as the functions that show a day fill it. When not, it puts the offer to connect
 * there.
 */
export function showConnection(connected: boolean, message?: string): void {
  const controls = calendarControls();
  controls.patch('calendar-connect-state', { hidden: connected });
  for (const id of ['calendar-connected-content', 'calendar-next-day', 'calendar-refresh'] as const) {
    controls.patch(id, { hidden: !connected });
  }
  controls.className('sidebar-calendar', 'is-disconnected', !connected);
  showInSidebar(connected ? 'Ready' : 'Connect');
  say('calendar-header-summary', connected ? 'Today’s schedule' : 'Connect your account');
  if (message) say('calendar-connect-message', message);
  if (connected) return;
  // `offerConnecting` would enable the button, so one that is disabled is left as it is.
  if (!controls.get('calendar-connect').disabled) offerConnecting();
  say('home-calendar-count', 'Today');
  say('home-calendar-footer-label', 'Today’s schedule');
  const next = { time: 'See your next meeting here', title: 'Connect Google Calendar', duration: '' };
  // Goes to Home directly and not through `showCard`, since the popover has its own connect block.
  // `offersConnection` turns the title into a button.
  feature('calendarWidget').renderHome({ next, agenda: { status: 'empty' }, offersConnection: true });
}

/**
 * Compares with `false` because a `hidden` that was never set must not count as a sign-in that has
 * begun.
 */
export const hasBegunSignIn = () => calendarControls().get('calendar-check-connection').hidden === false;

/**
 * The default is worked out at each call, so the words follow the state of the sign-in at that
 * moment.
 */
export function offerConnecting(
  children = hasBegunSignIn() ? 'Open Google again' : 'Continue to Google',
): void {
  calendarControls().patch('calendar-connect', { disabled: false, children });
}
