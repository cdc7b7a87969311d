// Whether a planned step changes something that waits for the person, or is one more beside it.
import { listOf, membersOf, textOf } from '#shared/checks.ts';
import { providerIdentity } from '#shared/policy/execution-policy.ts';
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

/** What waits in an app is told as work there, whether the app's own tools or a program would do it. */
export function isSameKind(step: Thing, waiting: Thing): boolean {
  if (asOne(step.action) === asOne(waiting.action)) return true;
  const [app, other] = [appOf(step), appOf(waiting)];
  return app !== '' && other !== '' && (app.includes(other) || other.includes(app));
}

function appOf({ action, service, input }: Thing): string {
  const isInApp = action === 'dynamic_api' || (action === 'sandboxed_browser_steps' && !input?.url_or_query);
  return isInApp ? providerIdentity(textOf(service) || textOf(input?.service)) : '';
}

/** What tells one thing from another of its kind: the first of these that both have. */
const TELLS_APART: readonly (keyof TaskInputs)[] = ['startsAt', 'email', 'title', 'subject', 'body'];

/**
 * Small models say of nearly every message that it goes on with what waits. "And tell Tom that his car is ready" would
 * then take the place of the mail to Bob.
 */
export function isSameThing(step: Thing, waiting: Thing): boolean {
  const [now = {}, before = {}] = [step.input, waiting.input];
  if (!isSameKind(step, waiting)) return false;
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
const isSameFile = (now: StepInput = {}, before: StepInput = {}): boolean =>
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

/** "Oh no, leave it", "Ok, forget it", "What? No!" */
const SIGH =
  /^(?:\W*(?:oh|ah|ach|hm+|ok(?:ay)?|well|actually|sorry|wait|hey|huh|(?:what|was)(?=[?!,.]))\W+)+/i;
export const saysNo = (message: string): boolean => beginsWithNo(message.replace(SIGH, ''));

const CORRECTS =
  /^\W*sorry(?!\p{L})|(?<!\p{L})(?:instead|rather|actually|I meant?|statt\p{L}*|lieber|eigentlich|ich meinte?|plutôt|au lieu|en vez|mejor|invece|piuttosto)(?!\p{L})/iu;
/** "And tell Tom that we meet at five instead", "Oh, and can you …" */
const ADDS = /^\W*(?:(?:can|could) you )?(?:and|also|und|auch|et|aussi|y|también|e|anche)(?!\p{L})/iu;
export const adds = (message: string): boolean => ADDS.test(message.replace(SIGH, ''));
/** "Mail Bob that …", "And ask her to …": something to tell, and not "write it in German". */
const TELLS =
  /^\W*(?:(?:and|also|und|auch|please|bitte|can you|could you)\W+)*(?:tell|ask|e?-?mail|write|message|remind|invite|let|sage?|schreibe?|frage?|erinnere?|lade?)(?!\p{L})(?! (?:it|this|that|es|das)(?!\p{L}))/iu;
const tells = (message: string): boolean => TELLS.test(message.replace(SIGH, ''));

/** "No, mail it to Eva", "Save it as a file instead", "eva@a.test" */
export const isCorrection = (message: string): boolean =>
  saysNo(message) || ONLY_ADDRESS.test(message) || (CORRECTS.test(message) && !adds(message));

/** "6, not 5", also "6, not 5, and without Carl", when what waits says 5. */
function correctsThis(message: string, waiting: TaskInputs): boolean {
  const [, wrong = ''] =
    /(?<!\p{L})(?:not|nicht|pas|non?)\s+(\S+?)(?:\W*$|(?<=\p{N}),\s)/iu.exec(message) ?? [];
  return isCorrection(message) || (wrong !== '' && JSON.stringify(waiting).includes(wrong));
}

/** Whether nothing is lost when the new one takes the place of the old one. */
function saysAll({ action, input: now = {} }: Thing, { input: before = {} }: Thing): boolean {
  if (action === 'send_calendar_invite') return isSameMeeting(now, before);
  return (['body', 'content'] as const).every((name) => {
    const [text, old] = [toldIn(now, name), toldIn(before, name)].map((told) => told.toLowerCase());
    if (!text || !old) return true;
    const left = new Set(old.replace(POLITE, '').match(/\p{L}{4,}|\p{N}+/gu));
    const missing = left.difference(new Set(text.match(/[\p{L}\p{N}]+/gu)));
    // Another word for the same is no loss, another hour is one.
    return missing.size * 3 < Math.max(left.size, 1) && ![...missing].some((word) => /\p{N}/u.test(word));
  });
}

const POLITE =
  /(?<!\p{L})(?:dear|hello|best|kind|regards|wishes|thanks?|cheers|sincerely|liebe\p{L}*|hallo|viele\p{L}*|grüße)(?!\p{L})/giu;

/** "Also ask her to bring the speakers", beside a mail to her that says when the party is. */
export function isOneMore(step: Thing, waiting: Thing, message: string): boolean {
  if (!adds(message) || correctsThis(message, waiting.input ?? {})) return false;
  return appOf(waiting) ? isOtherWork(step, waiting, message) : tells(message) && !saysAll(step, waiting);
}

/** "And on WEB-8 that it is still open", while a comment on WEB-7 waits. "And make it 12" changes what waits. */
function isOtherWork(step: Thing, waiting: Thing, message: string): boolean {
  const [now, before] = [step, waiting].map(({ input }) => textOf(input?.description));
  if (!now || !before || POINTS_AT_IT.test(message.split(/\s+/, 3).join(' '))) return false;
  const names = before.match(/(?<=\S\s)\p{Lu}[\p{L}\p{N}-]+/gu) ?? [];
  return names.some((name) => !now.includes(name)) || !mostlyIn(before, now);
}

/**
 * Whether a step takes the place of one that waits whatever the model says of it, because both can't be wanted. A no
 * refuses what waits. Whoever has one more thing to tell refuses nothing: what waits goes only when the new one says it,
 * too.
 */
export function takesItsPlace(step: Thing, waiting: Thing, message: string): boolean {
  const [now = {}, before = {}] = [step.input, waiting.input];
  if (!isSameThing(step, waiting)) return false;
  // "Cancel my dentist appointment" is an order of its own when the step does just that.
  if (correctsThis(message, before) && !beginsWithNo(textOf(now.description))) return true;
  if (step.action === 'send_calendar_invite') return isSameMeeting(now, before);
  const isSame = isSameFile(now, before) || isSameLetter(now, before);
  return isSame && ((!adds(message) && !tells(message)) || saysAll(step, waiting));
}

function isSameLetter(now: StepInput, before: StepInput): boolean {
  const [people, earlier] = [peopleOf(now), peopleOf(before)];
  const isForAll = earlier.length > 0 && earlier.every((one) => people.includes(one));
  return isForAll && Boolean(now.subject) && now.subject === before.subject;
}

/** With one more guest, or before its time is known, it is still the same. */
const isSameMeeting = (now: StepInput, before: StepInput): boolean =>
  now.title === before.title &&
  (!now.startsAt || !before.startsAt || isAlike(textOf(now.startsAt), textOf(before.startsAt)));
