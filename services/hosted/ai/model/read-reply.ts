import type { AnyFacts } from '#shared/ai/operations.ts';
import { isRecord, type JsonRecord, membersOf, textOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { ActionId } from '#shared/turns/action-definitions.ts';
import type { Form } from '../guides/form.ts';
import { hasDependentSteps, type OperationGuide, UnfitReply } from '../guides/guide.ts';
import { bareText, OFFER, withoutLabel } from './bare-text.ts';
import { beginsRecord, listIn, recordsIn, unfenced } from './find-json.ts';
import { checkForm, describeErrors, type Fitted, fitForm, fitList, nameIn, saysNothing } from './fit-form.ts';

/**
 * What the model wrote, as a record that fits the guide's form. Throws `UnfitReply` when there is none. The facts show
 * what is no wrapping, since the person's own text has it too.
 */
export function readReply(guide: OperationGuide, reply: string, facts: JsonRecord = {}): JsonRecord {
  const said = withoutThoughts(reply);
  if (!said) throw new UnfitReply('It is empty.');
  const { form, prose, showsText } = guide;
  if (!prose) return readJson(guide, said, facts);
  const own = textOf(facts[prose]);
  const standsAlone = own !== '' || hasDependentSteps(facts);
  const isSample = own === '' && speaksOf(/json/i, facts);
  const answer = (isSample ? undefined : betweenWords(said, prose, own)) ?? said;
  const written = readProse(form, prose, standsAlone ? answer : withoutWrapping(answer, facts), own);
  const text = textOf(written[prose]);
  if (showsText && parseJson(unfenced(text)) instanceof Object && !speaksOf(/json/i, facts)) {
    const insisted = text.includes('direct_answer' satisfies ActionId) ? undefined : written;
    throw new UnfitReply('It is JSON. Write the text itself, as the person is to read it.', insisted);
  }
  // With notes behind it, its wrapping has only now an end.
  return { ...written, [prose]: standsAlone ? bareText(text, own) : withoutWrapping(text, facts) };
}

/**
 * Whether the person speaks of a format. Models that have just seen plans write one here, too. Who wants
 * JSON, or Markdown to copy, as a rule says so.
 */
const speaksOf = (format: RegExp, { message, conversationMessages }: AnyFacts) =>
  format.test(JSON.stringify([message, conversationMessages]));

/**
 * A model's thoughts before its answer. Some think aloud first. The opening mark may be part of the server's
 * template, and so be missing.
 */
const THOUGHTS = [
  /^\s*<(think|thinking|thought|reasoning)>[\s\S]*?(?:<\/\1>|$)/i,
  /^\s*\[THINK\][\s\S]*?(?:\[\/THINK\]|$)/,
  /^(?:(?!<think)[\s\S])*?\n<\/think(?:ing)?>\n/,
  /^\s*<\|(?:channel|start)\|>[\s\S]*<\|channel\|>\s*final[\s\S]*?<\|message\|>/,
  /^\s*<\|channel\|>\s*final[^<]*<\|message\|>/,
  /^\s*(?:<\|start\|>\s*assistant\s*)?<\|channel\|>[\s\S]*?(?:<\|end\|>(?:\s*<\|start\|>\s*assistant\s*(?:<\|message\|>)?)?|$)/,
];
/** What templates put after a turn, and some servers leave there. */
const TURN_END =
  /(?:\s*(?:<\|(?:im_end|end|eot_id|eom_id|endoftext|return)\|>|<end_of_turn>|<eos>|(?<!<s>[\s\S]*)<\/s>))+$/;

/** What templates put before a turn. */
const TURN_START =
  /^\s*(?:<\|im_start\|>\s*assistant\b|<\|start_header_id\|>\s*assistant\s*<\|end_header_id\|>|<start_of_turn>\s*model\b|<\|assistant\|>|assistant\s*\n)\s*/;

export function withoutThoughts(reply: string): string {
  const turn = reply.replace(TURN_START, '');
  const thoughts = THOUGHTS.find((pattern) => pattern.test(turn));
  const said = thoughts ? turn.replace(thoughts, '') : turn;
  return said.trim().replace(TURN_START, '').replace(TURN_END, '').trim();
}

/** What is seen of an unfinished answer: no thoughts, no notes, and nothing of a reply that turns out to be a record. */
export function textToShow(unfinished: string, facts: AnyFacts = {}): string {
  const said = withoutLabel(withoutThoughts(unfinished));
  const text = wantsMarkdown(facts) ? said : said.replace(FENCE, '$1');
  if (/^(?:<|\{|`{1,3}$|```(?:json)?\s*(?:\{|$))/.test(text)) return '';
  return text
    .replace(/<(?:n(?:o(?:t(?:e(?:s(?:>[\s\S]*)?)?)?)?)?|\/\w*)?$/i, '')
    .replace(/\n\W{0,3}(?:notes\W{0,4})?(?:```(?:json)?\s*)?\{[^\n]*$/i, '')
    .replace(TURN_END, '')
    .trimEnd();
}

function readProse(form: Form, member: string, said: string, own: string): JsonRecord {
  const whole = wholeReply(form, member, said, own);
  const { text: before, notes } = whole ?? splitNotes(form, member, said);
  const text = before.replace(TURN_END, '');
  if (!text) throw new UnfitReply('The text before <notes> is missing.');
  const { written, errors } = checkForm(form, { ...notes, [member]: text });
  // A long text isn't written again for the sake of a note that it can do without.
  const faulty = errors.map(({ instancePath }) => instancePath.split('/')[1]);
  if (faulty.some((name) => name === undefined || form.required?.includes(name))) {
    throw new UnfitReply(`In <notes>: ${describeErrors(errors)}`);
  }
  return Object.fromEntries(Object.entries(written).filter(([name]) => !faulty.includes(name)));
}

interface Prose {
  readonly text: string;
  readonly notes?: JsonRecord | undefined;
}

/** The text and its notes from a reply that is nothing but a JSON object, as other tasks ask for. */
function wholeReply(form: Form, member: string, said: string, own: string): Prose | undefined {
  const bare = unfenced(said);
  // Its last brace may have been forgotten.
  if (!/^\{(?:[\s\S]*\}|[^{}]*)$/.test(bare) || own.trim().startsWith('{')) return undefined;
  const [record = {}, ...others] = recordsIn(bare);
  const [value, ...more] = Object.values(record);
  const { [member]: text, notes, ...beside } = isRecord(value) && more.length === 0 ? value : record;
  const told = { ...beside, ...membersOf(notes) };
  if (others.length > 0) return undefined;
  if (typeof text === 'string') return { text: text.trim(), notes: told };
  const unknown = Object.entries(record).filter(
    ([key]) => key !== 'notes' && nameIn(form, key) === undefined,
  );
  const [[called, words] = ['', undefined]] = unknown;
  // What replaces the person's own text is never a record that they would have to take apart.
  const isWrapper = unknown.length === 1 && (own !== '' || WORDS.includes(called.toLowerCase()));
  return isWrapper && typeof words === 'string' ? { text: words.trim(), notes: told } : undefined;
}

/** How models call the text of a reply that they give as a record. Others may be in an example that was asked for. */
const OWN_NAMES = ['answer', 'response', 'finalanswer'];

/** The record that a model gives between "Here is the answer:" and "Hope this helps!", in place of the text. */
function betweenWords(said: string, member: string, own: string): string | undefined {
  const [, record = '', after = ''] =
    /^(?:[^\n{}`]*[:：][*_]*\s*\n\s*)?(?:```(?:json)?\s*)?(\{[\s\S]*\})(?:\s*```)?([^{}]*)$/.exec(said) ?? [];
  const [found, ...others] = record ? recordsIn(record) : [];
  if (!found || others.length > 0 || /\S\s*\n\s*\n\s*\S/.test(after)) return undefined;
  const names = Object.keys(found).map((name) => name.toLowerCase().replace(/[^a-z]/g, ''));
  const isReply = own !== '' || names.some((name) => [member, ...OWN_NAMES].includes(name));
  return isReply ? record : undefined;
}

/**
 * An answer without the fence around it. Such a one marks code there, and only one for Markdown is a
 * wrapping, unless something is said about it.
 */
const withoutFence = (text: string) =>
  text.replace(FENCED, (all, before, inside, after) =>
    !after || OFFER.test(after) ? `${before}${inside.trim()}\n\n${after}`.trim() : all,
  );
/** The beginning of a fence for Markdown, perhaps behind a line that announces it. */
const FENCE = /^((?:[^\n`]*[:：][*_]*\s*\n\s*)?)```(?:markdown|md)\n/;
const FENCED = new RegExp(`${FENCE.source}((?:(?!\`\`\`)[\\s\\S])*?)\\n?\`\`\`\\s*([^\\n]*)$`);

const wantsMarkdown = (facts: AnyFacts) => speaksOf(/markdown|readme/i, facts);
const withoutWrapping = (said: string, facts: AnyFacts) =>
  wantsMarkdown(facts) ? withoutLabel(said) : withoutFence(withoutLabel(said));

/**
 * Parts a reply into the text and its notes. What follows those belongs to the text. Where their marks were
 * forgotten, they are its last lines.
 */
function splitNotes({ properties = {} }: Form, member: string, said: string): Prose {
  const names = Object.keys(properties).filter((name) => name !== member);
  const marked = /^([\s\S]*)<notes>\s*([\s\S]*?)\s*(?:<\/notes>([\s\S]*)|$)$/i.exec(said);
  const [, written = '', inside = '', behind = ''] = marked ?? [];
  // Some put a fence around the notes alone.
  const isFenced = written.split('```').length % 2 === 0;
  const before = isFenced ? written.replace(/```\w*\s*$/, '') : written;
  const after = isFenced ? behind.replace(/^\s*```/, '') : behind;
  // A text about XML may have notes of its own.
  if (marked && (/^(?:\{.*|none|null|)$/is.test(inside) || names.some((name) => inside.includes(name)))) {
    const lines = [...inside.matchAll(/^\W*(\w+) *[:=] *(.+)$/gm)].map(([, name = '', value]) => [
      name,
      value,
    ]);
    const notes = recordsIn(inside)[0] ?? Object.fromEntries(lines);
    return { text: `${before.trim()}\n\n${after.trim()}`.trim(), notes };
  }
  const text = said.includes('<notes>') ? said : said.replace(/\s*<\/notes>$/i, '');
  const last = UNMARKED_NOTES.exec(text);
  const [found = {}] = recordsIn(last?.[1] ?? '');
  const notes = isRecord(found.notes) ? found.notes : found;
  const known = Object.keys(notes).filter((name) => names.includes(name));
  // A name of two words is hardly in a text by chance, whatever the model has added.
  const isNotes = known.length > 0 && (known.length === Object.keys(notes).length || known.some(isOurs));
  return isNotes ? { text: text.slice(0, last?.index).trim(), notes } : { text };
}

const isOurs = (name: string) => /[_A-Z]/.test(name);

const UNMARKED_NOTES =
  /(?:\n\s*|\s(?=\W{0,3}notes))(?:\W{0,3}notes\W{0,4}\s)?(?:```(?:json)?\s*)?(\{(?:(?!\n\s*\n)[\s\S])*\})\s*(?:```)?$/i;

/** How models call an answer that they give at once, where something else was asked for. */
const WORDS = ['answer', 'response', 'message', 'text', 'reply', 'content'];

const wordsIn = (record: JsonRecord) =>
  WORDS.flatMap((name) => record[name] ?? []).filter(
    (text): text is string => typeof text === 'string' && !saysNothing(text),
  );
const isEmpty = (value: object) => Object.keys(value).length === 0;
const isBlank = (value: unknown) => !value || (typeof value === 'object' && isEmpty(value));

function readJson({ form, withoutJson }: OperationGuide, said: string, facts: JsonRecord): JsonRecord {
  const list = fitList(form, listIn(said));
  const found = list ? [] : recordsIn(said);
  if (!list && found.length === 0) {
    if (beginsRecord(said)) throw new UnfitReply('Its JSON is broken: close every string and bracket.');
    throw new UnfitReply('It holds no JSON object.', withoutJson?.(withoutWrapping(said, facts), facts));
  }
  // Words around the reply may have braces of their own.
  const fitted = list ? [list] : found.flatMap((record) => fitForm(form, record) ?? []);
  const last = fitted.at(-1);
  const words = Object.values(last?.written ?? {}).every(isBlank) ? found.flatMap(wordsIn)[0] : undefined;
  const meant = words && withoutJson?.(words, facts);
  if (meant) return meant;
  if (!last) {
    const names = Object.keys(form.properties ?? {});
    throw new UnfitReply(`The object has none of the members that were asked for: ${names.join(', ')}.`);
  }
  if (last.errors.length > 0) throw new UnfitReply(describeErrors(last.errors));
  const fitting = fitted.filter(({ errors }: Fitted) => errors.length === 0);
  // One of them may be quoted from a page.
  if (new Set(fitting.map(({ written }) => JSON.stringify(written))).size > 1) {
    throw new UnfitReply('It holds several JSON objects. Give exactly one.');
  }
  return last.written;
}
