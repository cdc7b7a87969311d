// How a planned step stands to one that waits for the person. Whether it takes its place, the model says.
import { listOf, membersOf, textOf } from '#shared/checks.ts';
import { providerIdentity } from '#shared/policy/execution-policy.ts';
import { beginsWithNo, saysPlainNo } from '#shared/turns/plain-no.ts';
import type { TaskInputs } from '#shared/turns/plan.ts';
import { siteName } from '#shared/web/site-name.ts';
import { mostlyIn } from '../model/bare-text.ts';
import { ONLY_ADDRESS, peopleIn, peopleOf } from './addresses.ts';
import type { StepInput } from './step-inputs.ts';

interface Thing {
  readonly action?: unknown;
  readonly input?: StepInput | undefined;
  readonly service?: unknown;
}

/** Counts several mails as one: "Tell Carol, too" makes several of the one that waits. */
export const asOne = (action: unknown) => (action === 'send_email_batch' ? 'send_email' : action);

/**
 * Whether two steps do the same kind of work. What waits in an app is told as work there, whether the app's
 * own tools or a program would do it.
 */
export function isSameKind(step: Thing, waiting: Thing): boolean {
  const [app, other] = [appOf(step), appOf(waiting)];
  if (app && other) return app.includes(other) || other.includes(app);
  // A website may be named by its address here and by what it is called there.
  const isElsewhere = [step, waiting].some(({ service, input }) => {
    const { url_or_query: url, service: site } = input ?? {};
    return Boolean(url) && !providerIdentity([url, service, site].map(textOf).join()).includes(app || other);
  });
  return asOne(step.action) === asOne(waiting.action) && !isElsewhere;
}

function appOf({ action, service, input }: Thing): string {
  const isInApp = action === 'dynamic_api' || (action === 'sandboxed_browser_steps' && !input?.url_or_query);
  return isInApp ? providerIdentity(textOf(service) || textOf(input?.service)) : '';
}

/** What speaks against one word of the model or the other, when it says how the two stand to each other. */
type Sign = 'same' | 'other';

/**
 * How a step and a waiting one are alike. "same" for one record, file or meeting, or a mail to the same
 * people about the same, "other" when nothing of the one is in the other. Either, neither or both may be
 * found.
 */
export function compare(step: Thing, waiting: Thing, message: string): readonly Sign[] {
  const [now = {}, before = {}] = [step.input, waiting.input];
  if (!isSameKind(step, waiting)) return ['other'];
  if (now.path && before.path) {
    if (nameOf(now) === nameOf(before)) return ['same'];
    return !now.content || isAlike(textOf(now.content), textOf(before.content)) ? [] : ['other'];
  }
  if (appOf(step) && appOf(waiting))
    return compareWork(textOf(now.description), textOf(before.description), message);
  const [site, siteBefore] = [now, before].map(siteOf);
  if (site && siteBefore) return site === siteBefore ? [] : ['other'];
  // "Also ask her to bring the speakers", beside a mail to her that says when the party is.
  if (adds(message) && !saysAll(step, waiting)) return ['other'];

  const [people, earlier] = [readersOf(now), readersOf(before)];
  const isForSame = people.length + earlier.length === 0 || sharesReader(now, before);
  const isMeeting = Boolean(now.startsAt) && isSameMeeting(now, before);
  if (isMeeting || (isForSame && isAlikeIn(['title', 'subject'], now, before))) return ['same'];
  // Who changes only the text names no reader, and who is asked for one names the first.
  const isOpen = isForSame || people.length === 0 || earlier.length === 0;
  return isOpen || isAlikeIn(TELLS_APART, now, before) !== false ? [] : ['other'];
}

/**
 * How likely a step corrects a waiting one. Of several, it is the one that ranks highest: the same thing, or
 * one for the same people.
 */
export function likeness(step: Thing, waiting: Thing, message: string): number {
  const signs = compare(step, waiting, message);
  if (signs.includes('same')) return 3;
  if (sharesReader(step.input ?? {}, waiting.input ?? {})) return 2;
  return signs.includes('other') ? 0 : 1;
}

function compareWork(now: string, before: string, message: string): readonly Sign[] {
  if (!now || !before) return [];
  if (!isAlike(now, before) && !isAlike(before, now)) return ['other'];
  const namesIn = (text: string) => new Set(text.match(/(?<=\S\s)\p{Lu}[\p{L}\p{N}-]+/gu));
  const [names, earlier] = [namesIn(now), namesIn(before)];
  // Another day is a correction, another issue than WEB-7 is one more: only the model can tell.
  const isRenamed = names.difference(earlier).size > 0 && earlier.difference(names).size > 0;
  // "Also add: feed the cat" has half of its words from "Add a task: water the plants".
  const isOneMore = addsSomething(message) && !hasAllWork(now, before);
  return isRenamed || isOneMore ? ['same', 'other'] : ['same'];
}

/** Whether work that is told anew has all of the earlier one in it, perhaps with another verb. */
export function hasAllWork(now: string, before: string): boolean {
  const [, work = ''] = /^\W*\p{L}+([\s\S]*)$/u.exec(before) ?? [];
  return tellingWords(work).isSubsetOf(tellingWords(now));
}

/** Whether a text is another one, and no new wording: most of what the old one says is gone, and most of it is new. */
export function isOtherText(now: string, before: string): boolean {
  const [words, old] = [tellingWords(now), tellingWords(before)];
  const isMostlyNew = (some: Set<string>, others: Set<string>) =>
    some.size > 0 && some.difference(others).size * 2 >= some.size;
  return isMostlyNew(words, old) && isMostlyNew(old, words);
}

const tellingWords = (text: string) =>
  new Set(text.toLowerCase().match(/(?<!\p{L})(?!(?:and|for|the|und)(?!\p{L}))\p{L}{3,}/gu));

/** What tells one thing from another of its kind: the first of these that both have. */
const TELLS_APART: readonly (keyof TaskInputs)[] = ['startsAt', 'email', 'title', 'subject', 'body'];

function isAlikeIn(names: typeof TELLS_APART, now: StepInput, before: StepInput): boolean | undefined {
  const member = names.find((name) => toldIn(now, name) && toldIn(before, name));
  return member && isAlike(toldIn(now, member), toldIn(before, member));
}

const readersOf = (input: StepInput): string[] =>
  [...peopleOf(input), ...(input.email ? [] : peopleIn(input))]
    .filter(Boolean)
    .map((one) => one.toLowerCase());

const sharesReader = (now: StepInput, before: StepInput): boolean =>
  readersOf(before).some((one) => readersOf(now).some((name) => one === name || one.startsWith(`${name}@`)));

/** What waits has its path in full. */
const nameOf = ({ path }: StepInput) => textOf(path).split(/[\\/]/).at(-1);

function siteOf({ url_or_query: url }: StepInput): string | undefined {
  const address = URL.parse(textOf(url));
  return address ? siteName(address) : undefined;
}

/** A detail of a step as one text. Several mails are told in a list. */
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
/**
 * Whether a message must be about what waits. "No, room 14" can't go beside that, nor can "eva@a.test".
 * "Cancel my dentist" may be an order of its own.
 */
export const correctsWaiting = (message: string): boolean =>
  saysPlainNo(message.replace(SIGH, '')) || ONLY_ADDRESS.test(message);

/** "And tell Tom that we meet at five instead", "Oh, and can you …" */
const ADDS = /^\W*(?:(?:can|could) you )?(?:and|also|und|auch|et|aussi|y|también|e|anche)(?!\p{L})/iu;
export const adds = (message: string): boolean => ADDS.test(message.replace(SIGH, ''));

/** "Make it 7, and tom@a.test comes too", and not "Also at 7, and with Tom instead" */
export const addsSomething = (message: string): boolean =>
  (adds(message) ||
    /(?<!\p{L})(?:add|too(?=\W*(?:[,.!?]|$|(?:please|thanks?|and|then|at|on)(?!\p{L})))|also|as well|plus|auch|dazu|aussi|también|anche)(?!\p{L})/iu.test(
      message,
    )) &&
  !takesAway(message);

export const takesAway = (message: string): boolean =>
  /(?<!\p{L})(?:instead|only|just|not|without|statt|nur|nicht|ohne)(?!\p{L})/iu.test(message);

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

/**
 * Whether two invitations are for the same meeting. With one more guest, or before its time is known, it is
 * still the same.
 */
const isSameMeeting = (now: StepInput, before: StepInput): boolean =>
  now.title === before.title &&
  (!now.startsAt || !before.startsAt || isAlike(textOf(now.startsAt), textOf(before.startsAt)));

/** Names a step in a question to the model. Two mails may have the same subject. */
export function toldAs({ action, service, input = {} }: Thing): string {
  const { title, subject, summary, path, body, content, description, startsAt } = input;
  const parts = [
    [title, subject, summary, path],
    [body, content, description],
  ].map((texts) => texts.map(textOf).find(Boolean));
  const what = parts.filter(Boolean).join(': ') || textOf(action);
  const short = what.length > 200 ? `${what.slice(0, 200)}…` : what;
  const place = textOf(service) || textOf(input.service);
  const more = [place && `in ${place}`, peopleOf(input).join(', '), textOf(startsAt)].filter(Boolean);
  return `“${short}”${more.length > 0 ? ` (${more.join('; ')})` : ''}`;
}
