// Whom the mails and invitations of a plan are for, and for when.
import { listOf, membersOf, textOf } from '#shared/checks.ts';
import type { TaskInputs } from '#shared/turns/plan.ts';
import { TOLD_AS_DONE } from '#shared/turns/proposal.ts';
import { INVITE } from '../actions.ts';
import {
  isNamed,
  leavesOut,
  lettersToAll,
  namesIn,
  peopleIn,
  peopleOf,
  speaksOfPeople,
  withPeople,
} from '../addresses.ts';
import { withDuration, withPlace, withTimeAsTold, withWholeStart } from '../invitations.ts';
import { addsSomething, asOne, takesAway } from '../same-thing.ts';
import { type Facts, wishIn } from './facts.ts';
import { addressedBefore, tasksGoneOnWith, waitingOfKind } from './gone-on-with.ts';
import type { Plan, Step } from './plan.ts';

/** An invitation or a mail as the person meant it, with what it keeps of the one that waits. */
export function asAddressed(step: Step, plan: Plan, facts: Facts): Step {
  const { action, input } = step;
  if (!input) return step;
  const waiting = addressedBefore(action, plan, facts);
  const known = peopleOf(waiting ?? {});
  // "Bob" is whoever has bob@example.com, of those for whom it is already.
  const addressOf = (name: string) => {
    const [address, ...others] = known.filter((one) =>
      one.toLowerCase().startsWith(`${name.toLowerCase()}@`),
    );
    return others.length === 0 ? (address ?? name) : name;
  };
  if (action === INVITE) {
    const invitation = withPlace(withTimeAsTold(withDuration(input, waiting), facts), waiting);
    const message = wishIn(facts);
    const own = peopleIn(input).filter(Boolean).map(addressOf);
    // "Also tom@a.test" and "Tom, too" make small models name only Tom, and so does his address once it was asked for.
    const isOneMore = addsSomething(message) || (namesIn(waiting ?? {}).length > 0 && !takesAway(message));
    const isGuestMore = isOneMore && own.length > 0 && !own.some((one) => known.includes(one));
    const attendees = [...known.filter((one) => !isNamed(message, one)), ...own].join(', ');
    return { ...step, input: isGuestMore ? { ...invitation, attendees } : invitation };
  }
  if (action !== 'send_email' || !waiting) return step;
  const isCopy = !input.recipient && Boolean(input.cc || input.bcc);
  if (!isCopy && !input.recipient) return step;
  const people = new Set(isCopy ? [...known, ...peopleOf(input)] : peopleIn(input).map(addressOf));
  // "The rest as before": a single step gets it from the application.
  const letters = plan.steps?.length === 1 ? [] : [waiting, ...listOf(waiting.messages).map(membersOf)];
  const letter: TaskInputs = letters.findLast((one) => people.isSubsetOf(new Set(peopleOf(one)))) ?? input;
  return {
    ...step,
    input: {
      ...input,
      subject: input.subject || letter.subject,
      body: input.body || letter.body,
      recipient: [...people].join(', '),
      cc: undefined,
      bcc: undefined,
    },
  };
}

/** An invitation with the day or the hour that it keeps of the one that waits. */
export function withStartKept(step: Step, plan: Plan, facts: Facts): Step {
  const { startsAt } = waitingOfKind(step.action, plan, facts) ?? {};
  if (step.action !== INVITE || !step.input) return step;
  return { ...step, input: withWholeStart(step.input, textOf(startsAt), textOf(facts.message)) };
}

/** The day that a step is for. Without one, the meetings of today would be told as those of Friday. */
export function dayOf(
  { action, input = {} }: Step,
  { length }: readonly Step[],
  { localNow }: Facts,
): unknown {
  if (action === INVITE) return input.startsAt;
  const today = Date.parse(textOf(localNow).slice(0, 10));
  if (action !== 'get_calendar_meetings' || length > 1 || Number.isNaN(today)) return undefined;
  return new Date(today + Number(input.dayOffset ?? 0) * 24 * 60 * 60 * 1000).toISOString().slice(0, 10);
}

/** "Oh no, make it Tuesday", when the invitation has gone out: small models invite once more. */
export function isSentBefore({ action, input }: Step, plan: Plan, facts: Facts): boolean {
  const title = textOf(input?.title);
  const isChanged = tasksGoneOnWith(plan, facts).some((task) => task.action === INVITE);
  if (action !== INVITE || !title || isChanged) return false;
  const lines = listOf(facts.conversationMessages).flatMap((one) => textOf(membersOf(one).text).split('\n'));
  const guests = peopleOf(input ?? {});
  return lines.some(
    (line) =>
      line.startsWith(TOLD_AS_DONE) &&
      line.includes(`“${title}”`) &&
      // Lunch with somebody else is another one.
      (guests.length === 0 || guests.some((one) => line.includes(one))),
  );
}

/** The people whom a plan has left out. "Invite Eva, too" makes many models name only Eva. */
export function peopleLeftOut(steps: readonly Step[], plan: Plan, facts: Facts): string[] {
  const kinds = new Set(steps.map(({ action }) => asOne(action)));
  return [...new Set([...kinds].flatMap((kind) => leftOutOfKind(kind, steps, plan, facts)))];
}

function leftOutOfKind(kind: unknown, steps: readonly Step[], plan: Plan, facts: Facts): string[] {
  const waiting = addressedBefore(kind, plan, facts);
  const sheet = waiting?.action === 'send_email_batch' && waiting.url_or_query;
  const isKept = Boolean(sheet) && steps.some(({ input }) => input?.url_or_query === sheet);
  // A step that names nobody keeps its people, whoever a step of another kind is for.
  const ownSteps = steps.filter(({ action }) => asOne(action) === kind);
  const now = ownSteps.flatMap(({ input = {} }) => peopleOf(input));
  const namesSomebody = ({ input = {} }: Step) => peopleOf(input).length + namesIn(input).length > 0;
  if (!waiting || isKept || !ownSteps.some(namesSomebody)) return [];
  const people = peopleOf(waiting);
  // Before the sign-in, nobody has read who stands there.
  if (sheet && people.length === 0) return [`everybody in ${textOf(sheet)}`];
  return people.filter((one) => !now.includes(one) && !leavesOut(wishIn(facts), one));
}

/**
 * The steps with all the people that they had. "Make it 4 pm" takes nobody away, whatever the model insists on, and
 * "Tom comes too, Ana is ill" nobody but her: whom the person names, the model was asked about.
 */
export function withPeopleKept(steps: readonly Step[], plan: Plan, facts: Facts): readonly Step[] {
  return steps.map((step) => {
    const { action, input = {} } = step;
    const isOfKind = (one: { readonly action?: unknown }) => asOne(one.action) === asOne(action);
    const waiting = addressedBefore(action, plan, facts) ?? {};
    const [now, before] = [peopleOf(input), peopleOf(waiting)];
    const isOnly = steps.filter(isOfKind).length === 1 && now.length > 0;
    // "Also to tom@a.test" makes small models name only Tom. With a text of his own he gets another mail.
    const wish = wishIn(facts);
    const isSameText = !input.body || input.body === waiting.body;
    const isOneMore = isOnly && isSameText && addsSomething(wish);
    if (isOneMore && !now.some((one) => before.includes(one)))
      return withPeople(step, [...before.filter((one) => !isNamed(wish, one)), ...now]);
    const isCut = isOnly && now.every((one) => before.includes(one));
    if (!isCut || speaksOfPeople(textOf(facts.message), before)) return step;
    const isSeparate = [input, waiting].some(({ messages }) => listOf(messages).length > 0);
    return isSeparate
      ? { ...step, action: 'send_email_batch', input: { messages: lettersToAll(input, waiting) } }
      : withPeople(step, before);
  });
}
