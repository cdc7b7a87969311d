import { isRecord, type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import { oneLine } from '#shared/text/one-line.ts';
import { mapMembers } from './map-members.ts';

/** A word that more options have than this doesn't tell which of them is meant. */
const MOST_NAMED = 12;
/** An option of a page's list as a line of its snapshot. One that can be clicked has a reference, which may be needed. */
const OPTION_LINE = /^\s*- '?option "(?!.*\[(?:ref|selected))/;

/**
 * The facts with only those options of a page's long lists that are chosen or named by somebody, and how many more there
 * are. A list of countries or time zones takes more room than all the rest of a form. `longest`: lists up to this stay whole.
 */
export function withNamedOptions(facts: JsonRecord, wanted: string, longest: number): JsonRecord {
  const proposed = JSON.stringify(facts.proposal ?? '');
  const words = new Set(wordsIn(`${wanted} ${proposed} ${JSON.stringify(facts.task ?? '')}`));
  return briefRecord(facts);

  function briefRecord(record: JsonRecord): JsonRecord {
    const brief = mapMembers(record, (value, name) =>
      name === 'snapshot' ? briefSnapshot(value) : briefly(value),
    );
    const options = listOf(record.options).map(membersOf);
    if (options.length <= longest) return brief;
    const selected = listOf(record.selected);
    const named = namedOf(options.map(({ label }) => textOf(label)));
    const kept = options.filter(
      ({ label, value }, at) =>
        named.has(at) || selected.includes(label) || proposed.includes(JSON.stringify(value)),
    );
    const more = options.length - kept.length;
    return more > 0
      ? { ...brief, options: kept, othersLeftOut: `${more} that can be chosen by their labels, too` }
      : brief;
  }

  function briefly(value: unknown): unknown {
    if (Array.isArray(value)) return value.map(briefly);
    return isRecord(value) ? briefRecord(value) : value;
  }

  function briefSnapshot(value: unknown): unknown {
    const lines = textOf(value).split('\n');
    const options = lines.filter((line) => OPTION_LINE.test(line));
    if (options.length <= longest) return value;
    const named = namedOf(options);
    const left = new Set(options.filter((_, at) => !named.has(at)));
    return lines.filter((line) => !left.has(line)).join('\n');
  }

  /** The places of those that share a telling word with what is wanted. */
  function namedOf(labels: readonly string[]): ReadonlySet<number> {
    const places = Map.groupBy(
      labels.flatMap((label, at) => [...new Set(wordsIn(label))].map((word) => ({ word, at }))),
      ({ word }) => word,
    );
    const telling = [...places].filter(([word, found]) => words.has(word) && found.length <= MOST_NAMED);
    return new Set(telling.flatMap(([, found]) => found.map(({ at }) => at)));
  }
}

const wordsIn = (text: string) =>
  oneLine(text)
    .toLowerCase()
    .match(/\p{L}{3,}|\p{N}+/gu) ?? [];
