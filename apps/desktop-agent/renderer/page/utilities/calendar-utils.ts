/*
 * Answers whether a meeting's link can be opened, whether now is the time to join, and which
 * meetings to list. Times are minutes since local midnight, and values that can't be read as
 * finite numbers become null, which each caller handles in its own way.
 */
import { isAllowedMeetingHost } from '#shared/web/meeting-links.ts';
import type { Meeting } from '../../contracts/globals/utilities.ts';
import { policyUnavailable } from './policy-unavailable.ts';

const MEETING_JOIN_WINDOW_MINUTES = 10;
const LONGEST_PROMOTION_WINDOW = 24 * 60;

export { isAllowedMeetingHost };

/**
 * Looks at the host alone; meetingJoinUrl also demands https. URL.parse gives null for malformed
 * input instead of throwing.
 */
export function isSupportedMeetingUrl(value: unknown): boolean {
  const url = URL.parse(String(value ?? ''));
  return url !== null && isAllowedMeetingHost(url.hostname);
}

export function meetingJoinUrl(meeting: Meeting): string {
  const url = URL.parse(String(meeting?.joinUrl ?? '').trim());
  return url?.protocol === 'https:' && isAllowedMeetingHost(url.hostname) ? url.href : '';
}

export function meetingStartMinutes(meeting: Meeting): number | null {
  return knownMinutes(meeting?.startMinutes);
}

export function meetingEndMinutes(meeting: Meeting): number | null {
  // Without an end the meeting counts as ending when it starts: a start of 840 alone can be joined
  // from 830 to 850.
  return knownMinutes(meeting?.endMinutes) ?? meetingStartMinutes(meeting);
}

export function isMeetingJoinWindow(meeting: Meeting, isToday: boolean, now = new Date()): boolean {
  const start = meetingStartMinutes(meeting);
  const end = meetingEndMinutes(meeting);
  if (!isToday || start === null || end === null) return false;
  const minute = minuteOfDay(now);
  return minute >= start - MEETING_JOIN_WINDOW_MINUTES && minute <= end + MEETING_JOIN_WINDOW_MINUTES;
}

/** The meetings to show, in order. One that has ended stays for as long as the promotion window lasts. */
export function upcomingCalendarMeetings<Item extends Meeting>(
  meetings: readonly Item[],
  isToday: boolean,
  now: Date,
  promotionWindowMinutes: number,
): Item[] {
  const known =
    Number.isInteger(promotionWindowMinutes) &&
    promotionWindowMinutes >= 0 &&
    promotionWindowMinutes <= LONGEST_PROMOTION_WINDOW;
  if (!known) throw policyUnavailable('Refresh Calendar selection settings and try again.');

  // toSorted makes a new array, so the caller's list keeps its order.
  const ordered = meetings.toSorted((a, b) => startOrLast(a) - startOrLast(b));
  if (!isToday) return ordered;
  const earliestEnd = minuteOfDay(now) - promotionWindowMinutes;
  // A meeting without any time takes the limit itself as its end and therefore stays.
  return ordered.filter((meeting) => (meetingEndMinutes(meeting) ?? earliestEnd) >= earliestEnd);
}

function startOrLast(meeting: Meeting): number {
  // A finite number, because Infinity minus Infinity is NaN; two meetings without a start compare
  // as 0 and keep their order.
  return meetingStartMinutes(meeting) ?? Number.MAX_SAFE_INTEGER;
}

function knownMinutes(value: unknown): number | null {
  // Number(null) would be 0 and pass for midnight.
  if (value === null || value === undefined) return null;
  const minutes = Number(value);
  return Number.isFinite(minutes) ? minutes : null;
}

function minuteOfDay(time: Date): number {
  return time.getHours() * 60 + time.getMinutes();
}
