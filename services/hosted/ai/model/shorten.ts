import { partsOf } from '#shared/ai/told-words.ts';
import { isRecord, type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import { oneLine } from '#shared/text/one-line.ts';
import { exchangesMeant, latestMessages } from '#shared/turns/latest-messages.ts';
import { breaksOff, LONG_TEXT, unfinishedAnswer } from '#shared/turns/unfinished-answer.ts';
import { ORDERS } from '../guides/guide.ts';
import { quotePassages } from '../plain/quote-passages.ts';
import { mapMembers } from './map-members.ts';
import { withNamedOptions } from './named-options.ts';
import { EARLIER_LEFT_OUT, type Material } from './prompt.ts';
import { withBriefCells, withTables } from './tables.ts';
import { inBrief, isLong } from './texts-once.ts';

const CONVERSATIONS = ['conversationMessages', 'conversation', 'messages'];
/** Lists that grow at their end while a conversation or a task goes on. */
const HISTORIES = [...CONVERSATIONS, 'transcript', 'journal', 'done', 'observationHistory'];
/** How many messages stay before their texts are cut: the last request with its answer, and what is said of that. */
const LAST_MESSAGES = 4;
/** What the model has just asked for. */
const JUST_READ = 'lastToolResult';
/** What a connected app can do, a line for each tool. */
const TOOLS = 'tools';
/** Texts of a page, and the member beside each that says whether it is all of the page. */
const PAGE_TEXTS: Readonly<Record<string, string>> = {
  snapshot: 'snapshotTruncated',
  visibleText: 'contextPartial',
};
const SHORTEST_CUT = 500;
const MOST_QUOTED = 8;
/** A list of more options than this is one of countries, years or time zones, of which a person knows the right one. */
const LONG_LIST = 40;

/**
 * About this share of the material, for a model whose context is too small. First goes what stands there twice, also in each
 * record of a list, the options of long lists that nobody speaks of, what comes before the end of an answer that is to be gone on with, and most of what an app says of its
 * tools. Then histories lose their older part, long texts their end, except the passages that speak of what the person
 * wants, and last of all what the model has just looked up, and tools that seem not to be meant. What they want stays
 * whole, unless a guide can do with the ends of a long text in it. Null when there is nothing left to take away.
 */
export function shorten(material: Material, share = 0.5): Material | null {
  const { guide, facts } = material;
  const orders: readonly string[] = guide.orders ?? ORDERS;
  const keepWhole: readonly string[] = guide.keepWhole ?? [];
  const wanted = orders.map((name) => (typeof facts[name] === 'string' ? facts[name] : '')).join('\n');
  // Whoever sends a long text now wants that to be worked on, and not what an earlier answer was about.
  const source = wanted.length > LONG_TEXT ? undefined : sourceIn(facts.conversationMessages);
  const ways = [
    () => withoutRepeats(facts),
    () => withNamedOptions(facts, wanted, LONG_LIST),
    () => withTables(facts),
    () => withoutAnswered(facts),
    () => withEndOfAnswer(facts),
    () => (keepWhole.includes(TOOLS) ? facts : withBriefTools(facts)),
    () => shortenMembers(facts, [...orders, TOOLS, JUST_READ]),
    () => shortenMembers(facts, [...orders, TOOLS]),
    () => shortenMembers(facts, orders),
    () =>
      guide.mayReadPart
        ? mapMembers(facts, (value, name) => (orders.includes(name) ? shortenRequest(value) : value))
        : facts,
  ];
  const lengthOf = (value: unknown) => JSON.stringify(value).length;
  for (const way of ways) {
    const shorter = way();
    if (lengthOf(shorter) < lengthOf(facts)) return { ...material, facts: shorter };
  }
  return null;

  function shortenMembers(record: JsonRecord, kept: readonly string[] = []): JsonRecord {
    const less = mapMembers(record, (value, name) =>
      kept.includes(name) ? value : shortenValue(value, name),
    );
    const cut = Object.keys(PAGE_TEXTS).filter((name) => less[name] !== record[name]);
    return { ...less, ...Object.fromEntries(cut.map((name) => [PAGE_TEXTS[name], true])) };
  }

  function shortenValue(value: unknown, name = ''): unknown {
    if (keepWhole.includes(name)) return value;
    if (isRecord(value)) return shortenMembers(value);
    if (Array.isArray(value)) return shortenList(value, name);
    if (typeof value !== 'string' || value.length < 2 * SHORTEST_CUT) return value;
    const room = Math.max(SHORTEST_CUT, Math.floor(value.length * share));
    const text = name === 'snapshot' ? withoutDetails(value, room) : value;
    return text.length <= room ? text : shortenText(text, room);
  }

  function shortenList(list: readonly unknown[], name: string): readonly unknown[] {
    const most = Math.ceil(list.length * share);
    if (CONVERSATIONS.includes(name)) return shortenConversation(list, most);
    if (HISTORIES.includes(name) && list.length > 2 && most < list.length) return latestMessages(list, most);
    return list.map((item) => shortenValue(item));
  }

  /**
   * Shortens a conversation by one step. First the older messages get short and keep their places: "the second story"
   * must not become the fourth. Then they go, and then the last ones lose their ends.
   */
  function shortenConversation(list: readonly unknown[], most: number): readonly unknown[] {
    const isSame = (shorter: readonly unknown[]) => JSON.stringify(shorter) === JSON.stringify(list);
    // What stands before that source was about another text, or another part of it.
    const recent = Math.max(list.length - LAST_MESSAGES, list.indexOf(source));
    const meant = exchangesMeant(list, wanted);
    const brief = list.map((message, at) =>
      at < recent && message !== source && !meant.includes(at) ? briefMessage(message) : message,
    );
    if (!isSame(brief)) return brief;
    const isOther = (message: unknown) => message !== source && membersOf(message).text !== EARLIER_LEFT_OUT;
    const said = list.filter(isOther);
    const leave = (count: number) => [
      { role: 'user', text: EARLIER_LEFT_OUT },
      ...list.filter((message) => message === source),
      ...latestMessages(said, count, wanted),
    ];
    if (said.length > LAST_MESSAGES) return leave(Math.max(LAST_MESSAGES, Math.min(most, said.length - 1)));
    const shorter = list.map((item) =>
      item === source
        ? mapMembers(membersOf(item), (value) => shortenRequest(value, []))
        : shortenValue(item),
    );
    return isSame(shorter) && said.length > 2 ? leave(2) : shorter;
  }

  /** A text that the person has given with what they want, which they say above it or below it. */
  function shortenRequest(value: unknown, sought?: readonly string[]): unknown {
    if (typeof value !== 'string' || value.length < 4 * SHORTEST_CUT) return value;
    const end = value.slice(-SHORTEST_CUT).toWellFormed();
    const room = Math.max(SHORTEST_CUT, Math.floor(value.length * share) - SHORTEST_CUT);
    const lines = value.trim().split('\n');
    const own = [lines[0], lines.at(-1)].map((line = '') => line.slice(0, SHORTEST_CUT));
    return [shortenText(value.slice(0, -SHORTEST_CUT), room, sought ?? own), AT_ITS_END, end].join('\n');
  }

  function shortenText(whole: string, room: number, sought: readonly string[] = [wanted]): string {
    // It may have been shortened before. What was quoted then comes from further down, and is never looked for anew.
    const [text = '', ...earlier] = MARKS.reduce((told, mark) => told.replaceAll(mark, ''), whole)
      .split(QUOTED)
      .map((part) => part.trimEnd());
    const quotedBefore = earlier.flatMap((part) => part.split('\n')).filter(Boolean);
    const rest = text.slice(room / 2);
    const most = MOST_QUOTED / sought.length;
    const passages = sought.flatMap((words) => quotePassages(words, rest, most, true));
    const quoted: string[] = [];
    let left = room / 2;
    for (const passage of new Set([...passages, ...quotedBefore])) {
      left -= passage.length;
      if (left > 0) quoted.push(passage);
    }
    // Of a table all rows matter more than what a few of them say at length.
    const told = withBriefCells(text) ?? text;
    const beginning = told.slice(0, room - quoted.join('\n').length).toWellFormed();
    // Whole words: "Tea 1" is another row than "Tea 10".
    const shown = ` ${oneLine(beginning)} `;
    const found = quoted.filter((passage) => !shown.includes(` ${passage} `));
    const isWhole = beginning.length === told.length;
    const isAll = left > 0 && !whole.includes(MORE_LEFT_OUT);
    const below =
      found.length > 0 ? [QUOTED, ...found, ...(isAll ? [] : [MORE_LEFT_OUT])] : isWhole ? [] : [LEFT_OUT];
    return [beginning, ...below].join('\n');
  }
}

function briefMessage(message: unknown): unknown {
  const { text, content, ...rest } = membersOf(message);
  const told = textOf(text || content);
  return isLong(told) ? { ...rest, text: inBrief(partsOf(told).said) } : message;
}

const sourceIn = (conversation: unknown) => unfinishedAnswer(listOf(conversation).map(membersOf))?.source;

const textIn = ({ text, content }: JsonRecord) => textOf(text || content);

/** How much of a text has surely been dealt with, by the length of the answers: some languages take three times the letters. */
const SURELY_ANSWERED = 0.25;

/**
 * The facts without the beginning of the text that an unfinished answer is about, as far as that has surely come. What the
 * person wants of it mostly stands first, and stays.
 */
function withoutAnswered(facts: JsonRecord): JsonRecord {
  const said = listOf(facts.conversationMessages).map(membersOf);
  const source = sourceIn(said);
  if (!source || textIn(source).includes(MIDDLE_LEFT_OUT)) return facts;
  const answers = said.slice(said.indexOf(source)).filter(breaksOff);
  const answered = Math.floor(answers.map(textIn).join('').length * SURELY_ANSWERED);
  const later = mapMembers(source, (value) => {
    if (typeof value !== 'string' || value.length < 2 * answered) return value;
    const first = value.slice(0, SHORTEST_CUT / 2).toWellFormed();
    return [first, MIDDLE_LEFT_OUT, value.slice(first.length + answered).toWellFormed()].join('\n');
  });
  return { ...facts, conversationMessages: said.with(said.indexOf(source), later) };
}

/** The facts with only the end of an answer that is to be gone on with. Its older parts get short first, one at a time. */
function withEndOfAnswer(facts: JsonRecord): JsonRecord {
  const said = listOf(facts.conversationMessages).map(membersOf);
  const last = unfinishedAnswer(said)?.answer;
  const at = said.findIndex((one) => breaksOff(one) && textIn(one).length > 2 * SHORTEST_CUT);
  if (!last || at < 0) return facts;
  const { text: _, content: __, ...others } = last;
  const end = textIn(last)
    .slice(-1.5 * SHORTEST_CUT)
    .toWellFormed();
  const shorter =
    said[at] === last ? { ...others, text: `${BEGINNING_LEFT_OUT}\n${end}` } : briefMessage(said[at]);
  return { ...facts, conversationMessages: said.with(at, membersOf(shorter)) };
}

/**
 * The facts without what they tell twice: the structure of a page beside its text, and earlier views of the page that is
 * open.
 */
function withoutRepeats(facts: JsonRecord): JsonRecord {
  const { pageEvidence, observationHistory, url } = facts;
  const page = membersOf(pageEvidence);
  const hasBoth = textOf(page.visibleText) !== '' && listOf(page.sections).length > 0;
  const others = listOf(observationHistory).filter((earlier) => membersOf(earlier).url !== url);
  return {
    ...facts,
    ...(hasBoth && { pageEvidence: { ...page, sections: [], contextPartial: true } }),
    ...(Array.isArray(observationHistory) && { observationHistory: others }),
  };
}

/** A tree of elements with its long texts cut, and then without addresses and mere containers: controls matter more. */
function withoutDetails(snapshot: string, room: number): string {
  const brief = snapshot.replace(/^(.*?\]: .{80}).{20,}$/gm, '$1…');
  if (brief.length <= room) return brief;
  return brief.replace(
    /^ *- (?:\/url: .*|(?:generic|list|listitem|navigation)(?: \[(?:ref|active)[^\]]*\])*:)\n/gm,
    '',
  );
}

/** Keeps the beginning of what an app says of each tool. No tool goes, as it may be the one that is needed. */
const withBriefTools = (facts: JsonRecord): JsonRecord =>
  typeof facts.tools === 'string'
    ? { ...facts, tools: facts.tools.replace(/^(- .*\}: .{80}).{20,}$/gm, '$1…') }
    : facts;

const QUOTED = '[From the rest, which is too long to show:]';
const LEFT_OUT = '[The rest is left out: it is too long.]';
const BEGINNING_LEFT_OUT = '[The beginning is left out: it is too long.]';
const MIDDLE_LEFT_OUT = '[Some of it is left out here: it is too long.]';
const AT_ITS_END = '[At its end:]';
const MORE_LEFT_OUT = '[There is more of this, which is too long to show.]';
const MARKS = [LEFT_OUT, AT_ITS_END, MORE_LEFT_OUT];

/** Whether a message has lost some of its later part. */
export const hasLostEnd = (text: string) => [LEFT_OUT, AT_ITS_END].some((mark) => text.includes(mark));
