const HALF_DAY = 720;

const TIME_RANGE = /\b(\d{1,2})(?::(\d{2}))?\s?(am|pm)?\s*(?:–|-|to)\s*(\d{1,2})(?::(\d{2}))?\s?(am|pm)\b/i;

/** Minutes after midnight. */
export function timeToMinutes(hourText: string, minuteText = '', meridiem = ''): number {
  const half = meridiem.toLowerCase();
  let hour = Number(hourText);
  if (half === 'pm' && hour < 12) hour += 12;
  if (half === 'am' && hour === 12) hour = 0;
  return hour * 60 + Number(minuteText);
}

/** The length of a time range found in a text, such as "10:30 – 11:15 am". */
export function formatMeetingDuration(raw: unknown): string {
  const range = TIME_RANGE.exec(String(raw ?? ''));
  if (!range) return '';
  const [, startHour = '', startMinute, startHalf, endHour = '', endMinute, endHalf] = range;
  const end = timeToMinutes(endHour, endMinute, endHalf);
  const start = timeToMinutes(startHour, startMinute, startHalf ?? endHalf);

  // "11 to 1 pm" and "11 pm to 1 am" cross noon or midnight.
  let length = end - start;
  while (length <= 0) length += HALF_DAY;
  return length <= HALF_DAY ? formatMinutes(length) : '';
}

export function formatMinutes(length: number): string {
  const hours = Math.floor(length / 60);
  const minutes = length % 60;
  if (hours === 0) return `${minutes} min`;
  return minutes === 0 ? `${hours}h` : `${hours}h ${minutes}m`;
}

export function formatDuration(durationMs: number): string {
  const total = Math.max(1, Math.round(durationMs / 1000));
  if (total < 60) return `${total}s`;
  const seconds = total % 60;
  const minutes = `${Math.floor(total / 60)}m`;
  return seconds === 0 ? minutes : `${minutes} ${seconds}s`;
}
