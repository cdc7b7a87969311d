import { isRecord, type JsonRecord } from '#shared/checks.ts';
import { latestMessages } from '#shared/turns/latest-messages.ts';
import { ORDERS } from '../guides/guide.ts';
import { quotePassages } from '../plain/quote-passages.ts';
import { type Material, mapMembers } from './prompt.ts';

/** Lists that grow at their end while a conversation or a task goes on. */
const HISTORIES = ['conversationMessages', 'conversation', 'messages', 'transcript', 'journal', 'done'];
/** Texts of a page, and the member beside each that says whether it is all of the page. */
const PAGE_TEXTS: Readonly<Record<string, string>> = {
  snapshot: 'snapshotTruncated',
  visibleText: 'contextPartial',
};
const SHORTEST_CUT = 500;
const MOST_QUOTED = 8;

/**
 * About this share of the material, for a model whose context is too small: histories lose their older part, long
 * texts their end, except the passages that speak of what the person wants. That itself stays whole. Null when there
 * is nothing left to take away.
 */
export function shorten(material: Material, share = 0.5): Material | null {
  const { guide, facts } = material;
  const orders = guide.orders ?? ORDERS;
  const keepWhole: readonly string[] = guide.keepWhole ?? [];
  const wanted = orders.map((name) => (typeof facts[name] === 'string' ? facts[name] : '')).join('\n');
  const shorter = shortenMembers(facts, orders);
  return JSON.stringify(shorter).length < JSON.stringify(facts).length
    ? { ...material, facts: shorter }
    : null;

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
    if (Array.isArray(value)) {
      const isLongHistory = HISTORIES.includes(name) && value.length > 2;
      return isLongHistory
        ? latestMessages(value, Math.ceil(value.length * share))
        : value.map((item) => shortenValue(item));
    }
    if (typeof value !== 'string' || value.length < 2 * SHORTEST_CUT) return value;
    const room = Math.max(SHORTEST_CUT, Math.floor(value.length * share));
    const text = name === 'snapshot' ? withoutDetails(value, room) : value;
    return text.length <= room ? text : shortenText(text, room);
  }

  function shortenText(whole: string, room: number): string {
    // It may have been shortened before.
    const text = whole.replaceAll(QUOTED, '').replaceAll(LEFT_OUT, '').trimEnd();
    const quoted: string[] = [];
    let left = room / 2;
    for (const passage of quotePassages(wanted, text.slice(room / 2), MOST_QUOTED)) {
      left -= passage.length;
      if (left > 0) quoted.push(passage);
    }
    const beginning = text.slice(0, room - quoted.join('\n').length).toWellFormed();
    const found = quoted.filter((passage) => !beginning.includes(passage));
    const rest = found.length > 0 ? [QUOTED, ...found] : [LEFT_OUT];
    return [beginning, ...rest].join('\n');
  }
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

const QUOTED = '[From the rest, which is too long to show:]';
const LEFT_OUT = '[The rest is left out: it is too long.]';
