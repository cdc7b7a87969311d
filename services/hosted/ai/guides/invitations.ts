// What models write of an invitation, as the person meant it.
import type { AnyFacts } from '#shared/ai/operations.ts';
import { membersOf, textOf, withoutAbsent } from '#shared/checks.ts';
import { isTimeZoneName } from '#shared/time-zone.ts';
import type { TaskInputs } from '#shared/turns/plan.ts';
import { mostlyIn } from '../model/bare-text.ts';
import { isHere, zoneOfCity } from './step-inputs.ts';

type Times = Pick<TaskInputs, 'startsAt' | 'timeZone'>;

/** Many models end every time with a Z, or call every zone UTC. Ten o'clock in Vienna would become eleven. */
export function withTimeAsTold<Input extends Times>(written: Input, facts: AnyFacts): Input {
  const { message, request, originalRequest, schedulingContext } = facts;
  const input = withZoneName(written, textOf(membersOf(schedulingContext).timeZone));
  const start = textOf(input.startsAt).trim();
  const isUTC = /^UTC$/i.test(textOf(input.timeZone));
  const [, local, day, hour, z] =
    /^(\d{4}-\d\d-(\d\d)T(\d\d):\d\d(?::\d\d)?)(?:\.0+)?(Z?)$/i.exec(start) ?? [];
  const said = [message, request, originalRequest].map(textOf).join('\n');
  const isMeant = /\b(?:UTC|GMT|Zulu)\b/i.test(said) || JSON.stringify(facts).includes(`${local}Z`);
  if (!local || isMeant || !(z || isUTC)) return input;

  const isNamed = isTimeZoneName(textOf(input.timeZone)) && !isUTC;
  const timeZone = textOf(isNamed ? input.timeZone : membersOf(schedulingContext).timeZone);
  const instant = Date.parse(`${local}Z`);
  if (!isTimeZoneName(timeZone) || Number.isNaN(instant)) return input;
  const clock = new Intl.DateTimeFormat('en', { timeZone, hour: 'numeric', hourCycle: 'h23' });
  const numbers = (said.match(/\d+/g) ?? []).map(Number).filter((one) => one <= 24 && one !== Number(day));
  const isSaid = (one: unknown) => numbers.some((number) => number % 12 === Number(one) % 12);
  // Some do convert it, and then the person has named the hour that it is here.
  if (isSaid(clock.format(instant)) && !isSaid(hour)) return input;
  return { ...input, startsAt: local, timeZone };
}

/** "local" and "Berlin" are no names of zones, and the person would be asked for a city that they have told. */
function withZoneName<Input extends Times>(input: Input, zoneHere: string): Input {
  const place = textOf(input.timeZone).trim();
  if (!place || isTimeZoneName(place)) return input;
  const timeZone = isHere(place) ? zoneHere : zoneOfCity(place);
  return timeZone === undefined ? input : { ...input, timeZone };
}

/** The guests read the place in the description: an invitation has no other member for it. */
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
