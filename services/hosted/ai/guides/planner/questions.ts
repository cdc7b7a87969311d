// What a plan says to the person, and asks them.
import { type JsonRecord, textOf, withoutAbsent } from '#shared/checks.ts';
import { ACTION_DEFINITIONS } from '#shared/turns/action-definitions.ts';
import { isPlainYes } from '#shared/turns/plain-yes.ts';
import { saysNothing } from '../../model/fit-form.ts';
import { ANSWER, BROWSE, INVITE, READ_PAGE } from '../actions.ts';
import { peopleOf } from '../addresses.ts';
import { asOne } from '../same-thing.ts';
import { type Facts, lastSaid } from './facts.ts';
import { tasksGoneOnWith } from './gone-on-with.ts';
import { effectOf, isWords, mayChange, type Plan, type Step } from './plan.ts';
import { stepsOf } from './read-steps.ts';
import { waitingList } from './waiting.ts';

/** What the plan says to the person. Many models fill in each of these, whatever it is for. */
export function wordsOf({ steps = [], answer = '', question = '', cannot = '' }: Plan) {
  if (steps.length > 1 || (steps[0] && steps[0].action !== ANSWER)) return { answer: '', question, cannot };
  if (steps.length > 0) {
    // Beside the step that writes the answer, "Sure, I will explain it." only announces it.
    return { answer: '', question: asks(question) && saysNothing(answer) ? question : '', cannot: '' };
  }
  // Alone, "No." may be the answer.
  const isAlone = !question.trim() && !cannot.trim();
  if (!answer.trim() || (!isAlone && saysNothing(answer))) return { answer: '', question, cannot };
  return { answer: asks(question) ? `${answer.trim()} ${question}` : answer, question: '', cannot: '' };
}

const asks = (question: string) => /[?？؟;]/.test(question);

/**
 * A plan that answers from a page. Nothing else works with what this one reads, so it is read to answer: of a long one,
 * the parts that matter.
 */
export function withAnswerFromPage(plan: Plan): Plan {
  const [first, ...others] = plan.steps ?? [];
  const isRead = first?.action === READ_PAGE && others.length < 2;
  return isRead && others.every(({ action }) => action === ANSWER)
    ? { ...plan, steps: [{ action: ANSWER }] }
    : plan;
}

/**
 * The plan without a question that only asks for leave. What changes something is put before the person before it is
 * done, and that asks them: behind a question they would not see it, and what it corrects could still be approved.
 */
export function withoutNeedlessQuestion(plan: Plan, facts: Facts): Plan {
  const { question = '', ...others } = plan;
  const steps = stepsOf(plan, facts);
  if (!question.trim() || isWords(steps) || !steps.every((step) => isWhole(step, facts))) return plan;
  // Small models repeat their own last reply.
  if (isPlainYes(textOf(facts.message)) && lastSaid(facts).includes(question.trim())) return others;
  const asksForMore = ASKS_FOR_MORE.test(question) || ASKS_FOR_ADDRESS.test(question);
  const isShown = steps.some((step) => effectOf(step) === 'state_change' || mayChange(step, facts));
  return isShown && !asksForMore ? others : plan;
}

/** "Which Eva?", "At what time?", "Do you know his address?", "Today or on Monday?": no yes or no tells that. */
const ASKS_FOR_MORE =
  /(?:^|[.!?,;:–—]\s*|(?<!\p{L})(?:and|to|at|for|from|in|on|by|with|und|an|für|um|mit|et|à|de|y|a|e|con) )(?:what|which|who\p{L}*|when|where|why|how|was|welche\p{L}*|we[rnm]|wann|wo(?:hin|her|für|mit|r\p{L}+)?|wie|quel\p{L}*|qui|quand|où|comment|combien|¿?(?:qué|cuál\p{L}*|quién\p{L}*|cuándo|dónde|cómo)|quale|chi|quando|dove|come)(?!\p{L})|(?<!\p{L})(?:do you (?:know|have)|(?:tell|give) me|or(?! (?:do|would|should|shall|is|are|not|no|change|later)(?!\p{L}))|oder(?= \p{L})(?! (?:nicht|nein|später)(?!\p{L}))|ou|o)(?!\p{L})|[何誰谁哪]|什么|いつ|どこ|どの/iu;

/** Whether a step has all that its action needs, with what it keeps of the one that waits. */
function isWhole({ action, input = {} }: Step, facts: Facts): boolean {
  // Work on a page or in a connected app needs no address.
  if (action === BROWSE) return Boolean(input.description);
  const waiting = waitingList(facts).findLast((task) => asOne(task.action) === asOne(action));
  const known: JsonRecord = { ...waiting, ...withoutAbsent(input) };
  return (ACTION_DEFINITIONS.get(action)?.requiredFields ?? []).every((name) => Boolean(known[name]));
}

/** "What is Joe's email?", when others are invited already. */
export function asksForGuest({ action, input = {} }: Step, plan: Plan, facts: Facts): boolean {
  const isInvited = [input, ...tasksGoneOnWith(plan, facts)].some((one) => peopleOf(one).length > 0);
  return action === INVITE && isInvited && ASKS_FOR_ADDRESS.test(plan.question ?? '');
}

const ASKS_FOR_ADDRESS =
  /\baddress\b|adresse?\b|direcci[oó]n|indirizzo|endereço|アドレス|(?<!\bsend(?: \w+)? )\be-?mail\s*[?？]/i;
