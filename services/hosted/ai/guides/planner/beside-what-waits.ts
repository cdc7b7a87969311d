// Whether a plan changes what waits, takes its place or stands beside it.
import { listOf, membersOf, textOf, type Unread, withoutAbsent } from '#shared/checks.ts';
import { isPlainYes } from '#shared/turns/plain-yes.ts';
import type { TaskInputs } from '#shared/turns/plan.ts';
import { ACTION_GUIDES, ANSWER, isGuided } from '../actions.ts';
import { peopleOf } from '../addresses.ts';
import { seemsToChangeWaiting, wantsOnlyWords } from '../claims.ts';
import { UnfitReply } from '../guide.ts';
import {
  adds,
  asOne,
  compare,
  correctsWaiting,
  isSameKind,
  likeness,
  saysNo,
  toldAs,
} from '../same-thing.ts';
import { type Facts, isAskedLast } from './facts.ts';
import { inPlaceOf, tasksGoneOnWith } from './gone-on-with.ts';
import { isWords, type Plan, type Step } from './plan.ts';
import { stepsOf } from './read-steps.ts';
import { agreesToPending, isOneOfSeveral, partsOf, waitingList } from './waiting.ts';

/**
 * The plan with what a plain yes agrees to as the person was shown it, which the application knows. Many models plan the
 * first version of it again. In apps and on websites the work itself is shown, and no input.
 */
export function asAgreedTo(plan: Plan, facts: Facts): Plan {
  const { steps = [] } = plan;
  if (!agreesToPending(facts) || plan.refuses_pending || isWords(steps)) return plan;
  const named = tasksGoneOnWith(plan, facts);
  const [task = {}, ...others] = named.length > 0 ? named : waitingList(facts).slice(-1);
  const step: TaskInputs = membersOf(membersOf(task.pendingStep).task as Unread<TaskInputs>);
  const action = textOf(step.action ?? task.action);
  const isMeant = (one: Step) => one.action === ANSWER || partsOf(task).some((part) => isSameKind(one, part));
  if (others.length > 0 || !steps.every(isMeant)) return plan;
  if (!isGuided(action) || ACTION_GUIDES.get(action)?.effect === 'depends') return plan;
  const whole = { ...plan, steps: [{ action }], drops_rest: false, keepsRest: true, isSettled: true };
  return inPlaceOf([task], whole, facts);
}

/**
 * The plan in place of what a plain no corrects, whatever the model says. Words take the place of nothing; those that may
 * be meant to change something are asked for as a step first.
 */
export function inPlaceOfCorrected(plan: Plan, facts: Facts): Plan {
  const steps = stepsOf(plan, facts);
  const message = textOf(facts.message);
  const isContinued = plan.relationship === 'continue_pending';
  if (plan.refuses_pending || isContinued !== isWords(steps)) return plan;
  if (!isContinued) {
    if (completesWaiting(steps, plan, facts)) return inPlaceOf(waitingList(facts).slice(-1), plan, facts);
    const isAnew = (task: TaskInputs) =>
      signsOf(steps, task, facts).some((signs) => signs.includes('same') || !signs.includes('other'));
    const anew = correctsWaiting(message) ? waitingList(facts).filter(isAnew) : [];
    const corrected = mostAlike(steps, anew, facts).at(-1);
    return corrected ? inPlaceOf([corrected], plan, facts) : plan;
  }
  const mayBeAbout = plan.question?.trim()
    ? listOf(facts.pendingMissingFields).length > 0
    : !wantsOnlyWords(message);
  const meant = tasksGoneOnWith(plan, facts);
  const left = meant.filter((task) => task.automation || partsOf(task).length === 0);
  return mayBeAbout || left.length === meant.length ? plan : inPlaceOf(left, plan, facts);
}

/**
 * Whether a step can't stand alone: it gives nothing but what was asked for, such as a subject, or is a mail to nobody
 * beside one that waits.
 */
function completesWaiting(steps: readonly Step[], { relationship, question }: Plan, facts: Facts): boolean {
  const [step, ...others] = steps;
  const [waiting, ...more] = waitingList(facts);
  if (!step?.input || !waiting || others.length + more.length > 0) return false;
  if (!isSameKind(step, { action: waiting.action, input: waiting })) return false;
  const given = Object.keys(withoutAbsent(step.input));
  const missing = listOf(facts.pendingMissingFields);
  const isAnswer = given.length > 0 && given.every((name) => missing.includes(name));
  // "Also write one that …" is one more, and so may be one for which the model asks who gets it.
  const isOneMore = adds(textOf(facts.message)) || Boolean(question?.trim());
  const isToNobody = step.action === 'send_email' && peopleOf(step.input).length === 0 && !isOneMore;
  return isAnswer || (isToNobody && relationship === 'related_request' && peopleOf(waiting).length > 0);
}

/** What speaks for it that the steps correct a task that waits, and what against it. */
const signsOf = (steps: readonly Step[], task: TaskInputs, { message }: Facts) =>
  partsOf(task).flatMap((part) => steps.map((step) => compare(step, part, textOf(message))));

/** Those of the tasks that the steps may most likely correct. Asked about another one, a model truly says that both are wanted. */
function mostAlike(steps: readonly Step[], tasks: readonly TaskInputs[], { message }: Facts): TaskInputs[] {
  const ranks = tasks.map((task) =>
    Math.max(...partsOf(task).flatMap((part) => steps.map((step) => likeness(step, part, textOf(message))))),
  );
  return tasks.filter((_, at) => ranks[at] === Math.max(...ranks));
}

/**
 * What to ask the model when it doesn't say whether the steps take the place of what waits, or says what can't be so, and
 * what holds when it stands by that. Without a word of its own nothing goes: the person sees both.
 */
export function doubtAbout(plan: Plan, steps: readonly Step[], facts: Facts): UnfitReply | undefined {
  const { relationship } = plan;
  if (plan.refuses_pending || isWords(steps)) return undefined;
  const isContinued = relationship === 'continue_pending';
  const isCorrected = correctsWaiting(textOf(facts.message));
  // Beside what waits, one of its kind for the same people is no side request.
  const isForPeople = steps.some(({ input = {} }) => peopleOf(input).length > 0);
  const isTold = Boolean(relationship) && !(relationship === 'related_request' && isForPeople);
  const isDoubtful = (task: TaskInputs) => {
    const signs = signsOf(steps, task, facts);
    // An automation is asked about as a whole: there a step may go for another one.
    if (isContinued) return !isCorrected && !task.automation && signs.every((one) => one.includes('other'));
    const isOfKind = partsOf(task).some((part) => steps.some((step) => isSameKind(step, part)));
    return isCorrected || (isTold ? signs.some((one) => one.includes('same')) : isOfKind);
  };
  const asked = isContinued ? tasksGoneOnWith(plan, facts) : waitingList(facts);
  // Of a question that waits nobody can tell.
  const doubtful = mostAlike(steps, asked.filter((one) => partsOf(one).length > 0).filter(isDoubtful), facts);
  if (doubtful.length === 0) return undefined;
  const told = doubtful.map((task) => {
    const id = isOneOfSeveral(facts) ? ` with the id ${textOf(task.waitingId)}` : '';
    return `${partsOf(task).slice(0, 1).map(toldAs).join()}${id}`;
  });
  const question = `Does ${steps.map(toldAs).join(' and ')} take the place of ${told.join(' or of ')}, or are both wanted?`;
  const fault = isTold ? 'does not tell it for sure' : relationship ? 'does not tell it' : 'is missing';
  const how = isOneOfSeveral(facts)
    ? 'Name in it the ids in waiting whose place is taken, [] when all are still wanted.'
    : 'It is "continue_pending" when it takes its place, "new_task" when both are wanted.';
  const beside: Plan = {
    ...plan,
    ...(isOneOfSeveral(facts) ? { replaces: [] } : { relationship: 'new_task' }),
    isSettled: true,
    isGuessed: !isTold,
  };
  return new UnfitReply(
    `${isOneOfSeveral(facts) ? 'replaces' : 'relationship'} ${fault}. ${question} ${how}`,
    isContinued ? { ...plan, isSettled: true } : beside,
    {
      // Of which of several, such words don't tell.
      unanswered: (words) =>
        doubtful.length === 1 && TAKES_PLACE.test(words)
          ? { ...inPlaceOf(doubtful, plan, facts), isSettled: true }
          : beside,
    },
  );
}

/** "The new email takes the place of the old one.", and not "It doesn’t replace it" or "Both are wanted" */
const TAKES_PLACE =
  /^(?![\s\S]*(?:(?<!\p{L})(?:both|not|neither|beide|nicht)(?!\p{L})|n['’]t(?!\p{L})))[\s\S]*(?<!\p{L})(?:continue_pending|takes? (?:the|its|their) place|replaces?|ersetzt)(?!\p{L})/iu;

/**
 * The waiting step that the person has dropped. "Just the mail, no invitation": beside a step that is planned
 * again, another of the automation only goes when refused.
 */
export function droppedStep(
  { replaces = [] }: Plan,
  steps: readonly Step[],
  facts: Facts,
): TaskInputs | undefined {
  const planned = steps.map((step) => asOne(step.action));
  const isPlanned = ({ action }: TaskInputs) => planned.includes(asOne(action));
  const replaced = waitingList(facts).filter(({ waitingId: id }) => replaces.includes(textOf(id)));
  return replaced.some(isPlanned) ? replaced.find((task) => task.automation && !isPlanned(task)) : undefined;
}

/**
 * Whether an answer may mean that the waiting task is refused. Whoever answers a no with "All right, I won't"
 * and ends nothing leaves it to be approved all the same.
 */
export function mayRefuse({ refuses_pending, refuses }: Plan, answer: string, facts: Facts): boolean {
  const isTold = refuses_pending !== undefined || Boolean(refuses);
  return (
    Boolean(facts.pendingTask) && !isTold && (saysNo(textOf(facts.message)) || seemsToChange(answer, facts))
  );
}

/**
 * Whether an answer seems to change what waits. Of what only asks something, or has expired, nothing is shown
 * that could stay as it is. A plain yes wants it as it is.
 */
export function seemsToChange(answer: string, { message, pendingTask, ...facts }: Facts): boolean {
  const said = textOf(message);
  const isShown = Boolean(pendingTask) && membersOf(pendingTask).isShown !== false && !isAskedLast(facts);
  return isShown && !isPlainYes(said) && seemsToChangeWaiting(answer, said, JSON.stringify(pendingTask));
}
