// What the texts of files and mails lack.
import { listOf, membersOf, textOf } from '#shared/checks.ts';
import { tellsOfAttachment } from '#shared/integrations/told-attachment.ts';
import { peopleOf } from '../addresses.ts';
import { addsSomething, asOne, isOtherText } from '../same-thing.ts';
import { withKnownNames } from '../step-inputs.ts';
import { isOutputAlone, refersToStep } from './connect-steps.ts';
import type { Facts } from './facts.ts';
import { tasksGoneOnWith, waitingOfKind } from './gone-on-with.ts';
import type { Plan, Step } from './plan.ts';
import { agreesToReplace, planOf } from './waiting.ts';

const textMemberOf = (action: string) => (action === 'send_email' ? 'body' : 'content');

/** The steps with what is only to be added to a file or a mail behind the text that waits. */
export function withTextsAdded({ steps = [] }: Plan, plan: Plan, facts: Facts): Step[] {
  return steps.map((written) => {
    const step = withKnownNames(written);
    const member = textMemberOf(step.action);
    const before = textOf(waitingOfKind(step.action, plan, facts)?.[member]);
    const isAdded = addsSomething(textOf(facts.message)) && isFragment(step, plan, facts);
    if (!before || !isAdded) return written;
    return {
      ...step,
      input: { ...step.input, [member]: `${before.trimEnd()}\n${textOf(step.input?.[member])}` },
    };
  });
}

/**
 * Whether a step has only a part of the text. "Add sunscreen" makes small models write only that, in place of
 * the whole list.
 */
export function isFragment({ action, input = {} }: Step, plan: Plan, facts: Facts): boolean {
  const member = textMemberOf(action);
  const waiting = waitingOfKind(action, plan, facts) ?? {};
  const [before, now] = [textOf(waiting[member]).trim(), textOf(input[member]).trim()];
  if (!before || !now || refersToStep(before + now)) return false;
  // Beside the whole text, or for somebody else, it is one of its own.
  const isOneOfSome = (plan.steps ?? []).filter((step) => step.action === action).length > 1;
  const [people, earlier] = [peopleOf(input), peopleOf(waiting)];
  if (isOneOfSome || (people.length > 0 && !people.some((one) => earlier.includes(one)))) return false;
  const linesOf = (text: string) => text.split(/\n+/).length;
  const [lines, own] = [linesOf(before), linesOf(now)];
  // Asked whether both are wanted, the model may have said that one takes the place of the other.
  const isLess = !plan.isSettled && (own < lines || addsSomething(textOf(facts.message)));
  return (lines > 3 && own <= lines / 3) || (isLess && isOtherText(now, before));
}

/**
 * Whether a file would be written as it waits already. "Leave out the last line" makes small models refer
 * once more to the step that wrote the text.
 */
export function isFileAsItWaits({ action, input = {} }: Step, plan: Plan, facts: Facts): boolean {
  const waiting = action === 'create_workspace_file' ? waitingOfKind(action, plan, facts) : undefined;
  // What was shown for approval has the whole path.
  const [own = '', known = ''] = [input.path, waiting?.path].map((path) =>
    textOf(path).replaceAll('\\', '/'),
  );
  const isSameFile = `/${known}`.endsWith(`/${own.replace(/^[~.]?\/+/, '')}`);
  // Nobody can want a text changed that they haven't seen: asked for the place alone, they speak of that.
  const isUnseen = !/^(?:[a-z]:)?\//i.test(known) && waiting?.overwrite !== true;
  if (!waiting?.content || !isSameFile || isUnseen || agreesToReplace(waiting, facts)) return false;
  const { finished } = planOf(tasksGoneOnWith(plan, facts).at(-1) ?? {});
  const content = textOf(input.content).trim();
  return isOutputAlone(content, finished) || content === textOf(waiting.content).trim();
}

const NAMES_FILE =
  /(?<!\p{L})(?:files?|attach\p{L}*|documents?|photos?|pictures?|datei\p{L}*|anhang|dokument\p{L}*|fotos?|bild\p{L}*|fichiers?|archivos?)(?!\p{L})|\w\.[a-z]\w{1,3}(?![\w.@])/iu;

/**
 * Whether a mail promises a file that doesn't go with it. "Mail Bob my file rice.txt" makes small models
 * write that it is attached, or name it in a member of their own.
 */
export function promisesFile({ action, input = {} }: Step, { message }: Facts): boolean {
  if (asOne(action) !== 'send_email') return false;
  const isMember = Object.entries(input).some(
    ([name, value]) => /attach|anhang/i.test(name) && (Array.isArray(value) ? value.length > 0 : value),
  );
  const letters = [input, ...listOf(input.messages)].map((one) => textOf(membersOf(one).body));
  const request = textOf(message).replace(/\S+@\S+/g, '');
  return isMember || (NAMES_FILE.test(request) && letters.some(tellsOfAttachment));
}

/** Whether a mail among other steps could not be sent. */
export function lacksText(
  { action, input = {}, needs = [] }: Step,
  steps: readonly Step[],
  plan: Plan,
  facts: Facts,
): boolean {
  const isOnly = steps.filter((step) => step.action === action).length === 1;
  // The application completes the only mail from the one that waits, and those of a longer task from its steps.
  const isCompleted = tasksGoneOnWith(plan, facts).some(
    (task) => task.taskPlan || (isOnly && task.action === action),
  );
  if (action !== 'send_email' || steps.length === 1 || isCompleted) return false;
  // What it needs may be its text.
  return !textOf(input.subject).trim() || (!textOf(input.body).trim() && needs.length === 0);
}
