import { textOf } from '#shared/checks.ts';
import type { InvitationDetails } from '../../../../page/utilities/invitation-fields.ts';

const LOCAL_TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d(?::\d\d(?:\.\d+)?)?$/;

/** When an invitation begins. A time without a zone is meant, and shown, in UTC. */
export function calendarEventStart({ startsAt, timeZone }: InvitationDetails): string | null {
  const time = textOf(startsAt);
  return LOCAL_TIME.test(time) ? formatMoment(`${time}Z`, 'UTC') : formatMoment(time, textOf(timeZone));
}

export function formatMoment(value: unknown, timeZone: string): string | null {
  const moment = new Date(textOf(value) || Number.NaN);
  if (Number.isNaN(moment.getTime())) return null;
  const style = { dateStyle: 'medium', timeStyle: 'short' } as const;
  try {
    return moment.toLocaleString(undefined, { ...style, timeZone: timeZone || undefined });
  } catch {
    return moment.toLocaleString(undefined, style);
  }
}
