import { validDate } from './valid-date.ts';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

export function formatMs(ms: number): string {
  if (!Number.isFinite(ms)) return '';
  if (ms < 1000) return `${Math.round(ms)} ms`;
  if (ms < MINUTE) return `${(ms / 1000).toFixed(1)} s`;
  return `${Math.floor(ms / MINUTE)} min ${Math.round((ms % MINUTE) / 1000)} s`;
}

/** The local calendar date as "YYYY-MM-DD": such keys compare as text. */
export function localDateKey(date = new Date()): string {
  const month = String(date.getMonth() + 1).padStart(2, '0');
  return `${date.getFullYear()}-${month}-${String(date.getDate()).padStart(2, '0')}`;
}

export function formatTodoDueDate(dueDate: string): string {
  const [year, month, day] = String(dueDate ?? '')
    .split('-')
    .map(Number);
  if (!year || !month || !day) return '';
  const due = new Date(year, month - 1, day);
  const today = new Date();
  const midnight = new Date(today.getFullYear(), today.getMonth(), today.getDate());
  // Rounded, because a day on which the clocks change is an hour short or long.
  const daysAway = Math.round((due.getTime() - midnight.getTime()) / DAY);
  if (daysAway === 0) return 'Today';
  if (daysAway === 1) return 'Tomorrow';
  if (daysAway === -1) return 'Yesterday';
  return shortDate(due, today);
}

export function relativeTime(timestamp: string | number | Date): string {
  const time = validDate(timestamp);
  if (!time) return '';
  const ago = Date.now() - time.getTime();
  if (ago < MINUTE) return 'Just now';
  if (ago < HOUR) return `${Math.floor(ago / MINUTE)} min ago`;
  if (ago < DAY) return `${Math.floor(ago / HOUR)} h ago`;
  const days = Math.floor(ago / DAY);
  if (days === 1) return 'Yesterday';
  return days < 7 ? `${days} days ago` : shortDate(time, new Date());
}

/** How every time of day is written. */
export const CLOCK = { hour: 'numeric', minute: '2-digit' } as const;

export function formatClockTime(value: string | number | Date): string {
  return validDate(value)?.toLocaleTimeString(undefined, CLOCK) ?? '';
}

function shortDate(date: Date, today: Date): string {
  const year = date.getFullYear() === today.getFullYear() ? undefined : 'numeric';
  return date.toLocaleDateString(undefined, { month: 'short', day: 'numeric', year });
}
