// Whether a planned step changes something that waits for the person, or is one more beside it.
import { listOf, membersOf, textOf } from '#shared/checks.ts';
import { beginsWithNo } from '#shared/turns/plain-no.ts';
import type { TaskInputs } from '#shared/turns/plan.ts';
import { siteName } from '#shared/web/site-name.ts';
import { mostlyIn } from '../model/bare-text.ts';
import { ONLY_ADDRESS, peopleIn, peopleOf } from './addresses.ts';
import type { StepInput } from './step-inputs.ts';

interface Thing {
  readonly action?: unknown;
  readonly input?: StepInput | undefined;
  /** The app that a program works in. */
  readonly service?: unknown;
}

/** Counts several mails as one: "Tell Carol, too" makes several of the one that waits. */
export const asOne = (action: unknown) => (action === 'send_email_batch' ? 'send_email' : action);

/** What tells one thing from another of its kind: the first of these that both have. */
const TELLS_APART: readonly (keyof TaskInputs)[] = ['startsAt', 'email', 'title', 'subject', 'body'];

/**
 * Small models say of nearly every message that it goes on with what waits. "And tell Tom that his car is ready" would
 * then take the place of the mail to Bob.
 */
export function isSameThing(step: Thing, waiting: Thing): boolean {
  const [now = {}, before = {}] = [step.input, waiting.input];
  if (asOne(step.action) !== asOne(waiting.action)) return false;
  const [site, siteBefore] = [now, before].map(siteOf);
  if (site && siteBefore) return site === siteBefore;
  if (now.path && before.path) {
    return !now.content || isSameFile(now, before) || isAlike(textOf(now.content), textOf(before.content));
  }
  const [people, earlier] = [readersOf(now), readersOf(before)];
  if (earlier.some((one) => people.some((name) => one === name || one.startsWith(`${name}@`)))) return true;
  // Who changes only the text names no reader, and who is asked for one names the first.
  if ((people.length === 0) !== (earlier.length === 0)) return true;
  const member = TELLS_APART.find((name) => toldIn(now, name) && toldIn(before, name));
  return !member || isAlike(toldIn(now, member), toldIn(before, member));
}

/** The apps in which a program can do what these actions can't: an issue with an assignee, a meeting every week. */
const APPS: { readonly [action: string]: RegExp } = {
  send_email: /mail/i,
  send_calendar_invite: /calend/i,
  create_jira_issue: /jira/i,
};
const POINTS_AT_IT = /(?<!\p{L})(?:it|that|this|them|es|das|ihn|sie)(?!\p{L})/iu;

/** "Assign it to Bob", "Make it weekly": what waits, as a program of its own app does it. */
export const isSameByProgram = (step: Thing, waiting: Thing, message: string): boolean =>
  step.action === 'dynamic_api' &&
  APPS[textOf(asOne(waiting.action))]?.test(textOf(step.service)) === true &&
  POINTS_AT_IT.test(message) &&
  !ADDS.test(message);

const readersOf = (input: StepInput): string[] =>
  [...peopleOf(input), ...(input.email ? [] : peopleIn(input))]
    .filter(Boolean)
    .map((one) => one.toLowerCase());

const nameOf = ({ path }: StepInput) => textOf(path).split(/[\\/]/).at(-1);
/** What waits has its path in full. */
export const isSameFile = (now: StepInput = {}, before: StepInput = {}): boolean =>
  Boolean(now.path) && nameOf(now) === nameOf(before);

function siteOf({ url_or_query: url }: StepInput): string | undefined {
  const address = URL.parse(textOf(url));
  return address ? siteName(address) : undefined;
}

/** Several mails are told in a list. */
const toldIn = (input: StepInput, name: keyof TaskInputs): string =>
  [input, ...listOf(input.messages)]
    .map((one) => textOf(membersOf(one)[name]))
    .join(' ')
    .trim();

/** Whether a text is a new wording of another. Short words, such as "is" and "the", stand in every text. */
function isAlike(now: string, before: string): boolean {
  // The seconds of a time, and its zone, say nothing.
  const bare = (text: string) => text.replace(/(T\d\d:\d\d).*$/, '$1');
  if (/^(?:\S+@\S+|\d{4}-\d\d-\d\dT.*)$/.test(now)) return bare(now) === bare(before);
  return now === before || mostlyIn(now.match(/[\p{L}\p{N}]{4,}/gu)?.join(' ') ?? now, before);
}

const CORRECTS =
  /^\W*sorry(?!\p{L})|(?<!\p{L})(?:instead|rather|actually|I meant?|statt\p{L}*|lieber|eigentlich|ich meinte?|plutôt|au lieu|en vez|mejor|invece|piuttosto)(?!\p{L})/iu;
/** "And tell Tom that we meet at five instead" */
const ADDS = /^\W*(?:and|also|und|auch|et|aussi|y|también|e|anche)(?!\p{L})/iu;

/** "No, mail it to Eva", "Save it as a file instead", "eva@a.test" */
export const isCorrection = (message: string): boolean =>
  beginsWithNo(message) || ONLY_ADDRESS.test(message) || (CORRECTS.test(message) && !ADDS.test(message));

/** "6, not 5", when what waits says 5. */
export function correctsThis(message: string, waiting: TaskInputs): boolean {
  const [, wrong = ''] = /(?<!\p{L})(?:not|nicht|pas|non?)\s+(\S+?)\W*$/iu.exec(message) ?? [];
  return isCorrection(message) || (wrong !== '' && JSON.stringify(waiting).includes(wrong));
}
