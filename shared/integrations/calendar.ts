// The meetings of a day, as the runtime tells of them.
import { listOf, textOf } from '../checks.ts';
import type { TaskExecution } from '../turns/execution.ts';
import type { BusyTime } from './contract.ts';

export interface CalendarMeeting {
  readonly title: string;
  /** Its start as it is shown. */
  readonly time: string;
  /** The entry's whole text, with its span of time. */
  readonly raw: string;
  /** After the day's midnight; null for what lasts all day. An end on a later day lies above 1439. */
  readonly startMinutes: number | null;
  readonly endMinutes: number | null;
  readonly joinUrl?: string | null;
  readonly accountEmail?: string | null;
  /** Of a meeting that was read from the page. */
  readonly eventId?: string | null;

  // Of one that was read with the grant.
  readonly id?: string | null;
  readonly location?: string | null;
  readonly htmlLink?: string | null;
  readonly startAt?: string | null;
  readonly endAt?: string | null;
  readonly allDay?: boolean;
  readonly attendees?: readonly MeetingAttendee[];
}

export interface MeetingAttendee {
  readonly email: string;
  readonly displayName: string | null;
  readonly responseStatus: string | null;
  readonly self: boolean;
}

export interface CalendarMeetingsResult extends TaskExecution {
  scope?: 'day' | 'next';
  accountCount?: number;
  accounts?: string[];
  error?: string;
  /** False where the grant cannot serve; with `fallback` the page is to be read. */
  available?: boolean;
  fallback?: boolean;
  date?: string;
  timeZone?: string;
  /** How the next meeting is chosen, and until when that rule holds. */
  selection?: { policy: { promotionWindowMinutes: number } | null; expiresAt: number };
  cache?: CalendarCacheNote;
}

export type CalendarCacheNote = {
  hit: boolean;
  scope: 'calendar_day' | 'calendar_next';
  /** The key that it is kept under. */
  date: string;
  cachedAt: string;
  expiresAt: number;
  source?: 'calendar_day';
  stale?: boolean;
};

/** The numbers by which Google's pages tell the signed-in accounts apart: the lowest five. */
export function normalizeAccountSlots(value: unknown): string[] {
  const slots = listOf(value)
    .map((slot) => textOf(slot).trim())
    .filter((slot) => /^\d{1,2}$/.test(slot));
  return [...new Set(slots)].sort((one, other) => Number(one) - Number(other)).slice(0, 5);
}

/** The date on this machine, so many days later, as YYYY-MM-DD. */
export function localDateKey(now: number, dayOffset = 0): string {
  const day = new Date(now);
  const utc = Date.UTC(day.getFullYear(), day.getMonth(), day.getDate() + dayOffset);
  return new Date(utc).toISOString().slice(0, 10);
}

/**
 * The days of a busy time that lasts from midnight to midnight where its calendar is, else in `zone`, such as a holiday.
 * Empty for any other.
 */
export function wholeDaysInWords(
  busy: { readonly [Name in keyof BusyTime]?: unknown },
  zone: string,
  locale?: string,
): string {
  try {
    const { startsAt, endsAt } = busy;
    const timeZone = textOf(busy.timeZone) || zone;
    const [start = Number.NaN, end = Number.NaN] = [startsAt, endsAt].map((time) => Date.parse(textOf(time)));
    // Swedish clocks begin the day with 00:00.
    const clock = new Intl.DateTimeFormat('sv', { timeZone, timeStyle: 'short' });
    if (clock.format(start) !== '00:00' || clock.format(end) !== '00:00') return '';
    const days = new Intl.DateTimeFormat(locale, { timeZone, dateStyle: 'medium' });
    return `${days.formatRange(start, end - 1)}, all day`;
  } catch {
    // No such time or zone.
    return '';
  }
}
