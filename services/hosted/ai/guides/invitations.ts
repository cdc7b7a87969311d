// What models write of an invitation, as the person meant it.
import type { AnyFacts } from '#shared/ai/operations.ts';
import { membersOf, textOf, withoutAbsent } from '#shared/checks.ts';
import { isTimeZoneName } from '#shared/time-zone.ts';
import type { TaskInputs } from '#shared/turns/plan.ts';
import { mostlyIn } from '../model/bare-text.ts';
import { UnfitReply } from './guide.ts';
import { isHere, type StepInput, zoneOfCity } from './step-inputs.ts';
import { tellsDay } from './told-day.ts';

type Times = Pick<TaskInputs, 'startsAt' | 'timeZone'>;

/**
 * An invitation with its times in the zone that was told. Many models end every time with a Z, or call every
 * zone UTC. Ten o'clock in Vienna would become eleven. So it would in April with the offset that Vienna has
 * in winter, which they copy from the present time.
 */
export function withTimeAsTold<Input extends Times>(written: Input, facts: AnyFacts): Input {
  const { message, request, originalRequest, schedulingContext, localNow } = facts;
  const zoneHere = textOf(membersOf(schedulingContext).timeZone);
  const input = withZoneName(written, zoneHere);
  const start = textOf(input.startsAt).trim();
  const isUTC = /^UTC$/i.test(textOf(input.timeZone));
  const [, local, day, hour, offset = ''] =
    /^(\d{4}-\d\d-(\d\d)T(\d\d):\d\d(?::\d\d)?)(?:\.0+)?(Z|[+-]\d\d:\d\d)?$/i.exec(start) ?? [];
  const said = [message, request, originalRequest].map(textOf).join('\n');
  const isMeant =
    /\b(?:UTC|GMT|Zulu)\b/i.test(said) || JSON.stringify(facts).includes(`${local}${offset || 'Z'}`);
  if (!local || isMeant || !(offset || isUTC)) return input;

  const isNamed = isTimeZoneName(textOf(input.timeZone)) && !isUTC;
  const timeZone = textOf(isNamed ? input.timeZone : zoneHere);
  const instant = Date.parse(`${local}${offset || 'Z'}`);
  if (!isTimeZoneName(timeZone) || Number.isNaN(instant)) return input;
  const clock = new Intl.DateTimeFormat('en', { timeZone, hour: 'numeric', hourCycle: 'h23' });
  // Any other offset than that of the present time may be the one of a place that the person has named.
  const isCopied = timeZone === zoneHere && textOf(localNow).endsWith(offset);
  if (/^[+-]/.test(offset) && (!isCopied || Number(clock.format(instant)) === Number(hour))) return input;
  const numbers = (said.match(/\d+/g) ?? []).map(Number).filter((one) => one <= 24 && one !== Number(day));
  const isSaid = (one: unknown) => numbers.some((number) => number % 12 === Number(one) % 12);
  // Some do convert it, and then the person has named the hour that it is here.
  if (isSaid(clock.format(instant)) && !isSaid(hour)) return input;
  return { ...input, startsAt: local, timeZone };
}

/**
 * An invitation with a real name for its zone. "local", "Berlin" and "CET" are none, and the person would be
 * asked for a city that they live in or told.
 */
function withZoneName<Input extends Times>(input: Input, zoneHere: string): Input {
  const place = textOf(input.timeZone).trim();
  if (!place || isTimeZoneName(place)) return input;
  const timeZone = isHere(place) || isCalled(zoneHere, place) ? zoneHere : zoneOfCity(place);
  return timeZone === undefined ? input : { ...input, timeZone };
}

/** Whether people who live in a zone call its time so, in summer or in winter. */
function isCalled(timeZone: string, name: string): boolean {
  if (!isTimeZoneName(timeZone)) return false;
  return ['en-US', 'en-GB', 'en-AU', 'de'].some((locale) => {
    const clock = new Intl.DateTimeFormat(locale, { timeZone, timeZoneName: 'short' });
    return [0, 6].some((month) =>
      clock.formatToParts(Date.UTC(2027, month)).some(({ value }) => value === name.toUpperCase()),
    );
  });
}

/**
 * An invitation with its place in the description. The guests read it there: an invitation has no other
 * member for it.
 */
export function withPlace<Input extends TaskInputs & { readonly location?: unknown }>(
  input: Input,
  earlier: { readonly description?: unknown; readonly location?: unknown } = {},
): Input {
  const old = textOf(earlier.location).trim();
  const written = textOf(input.description);
  // "Tell them to bring the menu" says nothing of the place. Whoever only shortens the text may well leave it out.
  const isAbout = written !== '' && !mostlyIn(written, textOf(earlier.description));
  const isKept = isAbout && !input.addGoogleMeet && textOf(earlier.description).includes(old);
  const place = textOf(input.location).trim() || (isKept ? old : '');
  if (!place) return input;
  const text = textOf(input.description ?? earlier.description).trim();
  const isMoved = old !== '' && text.includes(old);
  const description = isMoved ? text.replace(old, () => place) : [place, text].filter(Boolean).join('\n');
  return withoutAbsent({ ...input, description: text.includes(place) ? text : description }) as Input;
}

/** A time in minutes from midnight, as the calendar counts. A model may copy "2:30 pm" from the page. */
export function minutesOf(time = ''): number | null {
  const [, hours, minutes = 0, half] = /^\s*(\d{1,2})(?:[:.](\d{2}))?\s*([ap])?/i.exec(time) ?? [];
  if (!hours) return null;
  const hour = half ? (Number(hours) % 12) + (/p/i.test(half) ? 12 : 0) : Number(hours);
  const sum = hour * 60 + Number(minutes);
  if (sum > 24 * 60) throw new UnfitReply(`${time} is no time of the day.`);
  return sum % (24 * 60);
}

const HOUR_ALONE = /^T?(\d{1,2}:\d\d(?::\d\d)?|\d{1,2}(?::\d\d)? ?[ap]m)$/i;
/** "Friday at two", "Friday evening", "a day later" */
const TELLS_HOUR =
  /\d(?:[:.]\d\d|\s*(?:[ap]\.?m|o['’]?clock|uhr|h)(?!\p{L}))|(?<!\p{L})(?:at|from|um|ab|before|after|vor|nach|later|earlier|später|früher|(?:mid)?night|(?:after)?noon|morning|evening|\p{L}*(?:abend|mittag|nacht)s?|morgens)(?!\p{L})/iu;

/**
 * An invitation with day and hour, one of which may come from before. "Make it 2 pm" keeps the day that
 * waits, which may not be the one that was told first, and "Friday" keeps the hour.
 */
export function withWholeStart<Input extends Times>(input: Input, earlier: string, message: string): Input {
  const [, day, hour] = /^(\d{4}-\d\d-\d\d)[T ](\d\d:\d\d(?::\d\d)?)$/.exec(earlier) ?? [];
  const start = textOf(input.startsAt).trim();
  const [, newHour] = HOUR_ALONE.exec(start) ?? [];
  if (day && newHour && !tellsDay(message)) return { ...input, startsAt: `${day}T${newHour}` };
  const isDay = /^\d{4}-\d\d-\d\d$/.test(start);
  return hour && isDay && !TELLS_HOUR.test(message) ? { ...input, startsAt: `${start}T${hour}` } : input;
}

const DATE = /^\s*\d[\d/-]{5,}[T\s]*/i;

/** An invitation with a duration in place of an end, as in "10 to 10:45". */
export function withDuration<Input extends StepInput>(input: Input, earlier: TaskInputs = {}): Input {
  if (!textOf(input.endsAt)) return input;
  const times = [input.startsAt ?? earlier.startsAt, input.endsAt].map(textOf);
  const [start, end] = times.map((time) => minutesOf(time.replace(DATE, '')));
  if (start == null || end == null) return input;
  const [first = 0, last = 0] = times.map((time) => Date.parse(/^\s*\d{4}-\d\d-\d\d/.exec(time)?.[0] ?? ''));
  const isDated = !Number.isNaN(last - first);
  let durationMinutes = end - start + (isDated ? (last - first) / 60_000 : 0);
  // "From 2 pm to 3", "from 11 pm to 1 am"
  const round = /[ap]\.?m/i.test(textOf(input.endsAt)) ? 24 * 60 : 12 * 60;
  while (durationMinutes <= 0 && !isDated) durationMinutes += round;
  return durationMinutes > 0 ? { ...input, durationMinutes, endsAt: undefined } : input;
}
