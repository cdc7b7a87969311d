// What the person changes in Calendar's own form while an invitation waits there for their approval.
import { isIntegerWithin } from '#shared/checks.ts';
import { browserStepTarget, readBrowserFieldValue } from '../../browser/contract.ts';
import type { BrowserPage } from '../../runtime/browser-runtimes.ts';
import { inspectCalendarInviteGuests } from './calendar.in-page.ts';
import { type CalendarInviteFields, refusesDescription } from './invite-fields.ts';

const DAY_MS = 86_400_000;

interface InviteFormState extends Partial<CalendarInviteFields> {
  readonly attendees: readonly string[];
  /** Those of them whom the person has added. */
  readonly added: readonly string[];
}

/** What a form holds now into which these guests were put. What it doesn't show is left out. */
export async function readInviteForm(page: BrowserPage, emails: readonly string[]): Promise<InviteFormState> {
  const read = (label: string) => readBrowserFieldValue(page, browserStepTarget({ label }));
  async function timeOf(which: string): Promise<number> {
    const [date, time] = [await read(`${which} date`), await read(`${which} time`)];
    return Date.parse(`${date} ${time?.replace(/\s*([ap]m)$/i, ' $1')} UTC`);
  }
  const [start, end] = [await timeOf('Start'), await timeOf('End')];
  const durationMinutes = (end - start) / 60_000;
  const { guests, others } = await page.evaluate(inspectCalendarInviteGuests, emails);
  const kept = guests.filter(({ committed }) => committed).map(({ email }) => email);
  return {
    title: (await read('Title'))?.trim() || undefined,
    description: (await read('Description'))?.trim(),
    start: start || undefined,
    durationMinutes: isIntegerWithin(durationMinutes, 1, 1440) ? durationMinutes : undefined,
    attendees: [...kept, ...others],
    added: others,
  };
}

/**
 * The invitation that is asked for, with what the person has changed of the earlier one and the request leaves alone. Who
 * was added by hand is unknown to whoever plans the request: named in its words and not invited, they are to be left out.
 */
export function withFormChanges(
  asked: CalendarInviteFields,
  earlier: CalendarInviteFields,
  form: InviteFormState,
  words: string,
): CalendarInviteFields {
  const settled = <Value>(now: Value, before: Value, changed: Value | undefined) =>
    now === before && changed !== undefined ? changed : now;
  const dayOf = (time: number) => Math.floor(time / DAY_MS) * DAY_MS;
  const { start = earlier.start } = form;
  const day = settled(dayOf(asked.start), dayOf(earlier.start), dayOf(start));
  const clock = settled(asked.start % DAY_MS, earlier.start % DAY_MS, start % DAY_MS);
  const isTakenOut = (guest: string) => earlier.attendees.includes(guest) && !form.attendees.includes(guest);
  const named: readonly string[] = words.toLowerCase().match(/[\w.+-]+@[\w.-]+\w/g) ?? [];
  const added = form.added.filter((guest) => !named.includes(guest));
  const attendees = [...new Set([...asked.attendees.filter((guest) => !isTakenOut(guest)), ...added])];
  return {
    title: settled(asked.title, earlier.title, form.title),
    description: refusesDescription(words)
      ? asked.description
      : describedBy(asked.description, earlier.description, form.description),
    start: day + clock,
    durationMinutes: settled(asked.durationMinutes, earlier.durationMinutes, form.durationMinutes),
    attendees: attendees.length > 0 ? attendees : asked.attendees,
  };
}

/** A request's first description doesn't take the place of the one that the person has written before. */
function describedBy(asked: string, earlier: string, own = asked): string {
  if (!asked || asked === earlier || (!earlier && own.includes(asked))) return own;
  return earlier || !own ? asked : `${own}\n${asked}`;
}
