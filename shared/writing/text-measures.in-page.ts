export type TextMeasures = ReturnType<typeof createTextMeasures>;

/** A stretch of one text and the stretch of another that stands in its place. The ends are exclusive. */
export interface Difference {
  readonly start: number;
  readonly end: number;
  readonly newStart: number;
  readonly newEnd: number;
}

/** A stretch of a text. The end is exclusive. */
export type Stretch = Pick<Difference, 'start' | 'end'>;

/**
 * Counts and compares words, in any script.
 *
 * Runs in websites as source text, and as it is in the UI's pages and the host.
 */
export function createTextMeasures() {
  /** The most pairs of words that are compared. Longer texts take too long. */
  const MOST_CELLS = 1_500_000;
  /** The same for the letters of a line: enough for all that is ever rewritten in one go. */
  const MOST_CELLS_OF_A_LINE = 10 * MOST_CELLS;
  const PREVIEW_CHARS = 40;
  /** How many of their pairs of letters two phrases have in common at least, when one is the other's translation. */
  const LEAST_LIKENESS = 0.5;
  /** How much must be left of lines that were joined or parted. */
  const LEAST_KEPT = 0.5;
  /** What finds the words of a text. Making one is the costly part. */
  const segmenter = 'Segmenter' in Intl ? new Intl.Segmenter(undefined, { granularity: 'word' }) : undefined;

  function countWords(text: string): number {
    if (!segmenter) return text.match(/\S+/g)?.length ?? 0;
    let words = 0;
    for (const { isWordLike } of segmenter.segment(text)) if (isWordLike) words += 1;
    return words;
  }

  /** Words, spaces and punctuation, in order. */
  function tokenize(text: string): string[] {
    if (!segmenter) return text.match(/\s+|\S+/g) ?? [];
    return Array.from(segmenter.segment(text), ({ segment }) => segment);
  }

  /** Goes through two lists at once and tells what only the old one has, what only the new one has, and what both have. */
  function compare(
    old: readonly string[],
    fresh: readonly string[],
    tell: (of: 'old' | 'new' | 'both', token: string) => void,
  ): void {
    const width = fresh.length + 1;
    /** The length of the longest common subsequence of what begins at each pair of tokens. */
    const common = new Uint16Array((old.length + 1) * width);
    const at = (row: number, column: number) => common[row * width + column] ?? 0;
    for (let row = old.length - 1; row >= 0; row--)
      for (let column = fresh.length - 1; column >= 0; column--)
        common[row * width + column] =
          old[row] === fresh[column]
            ? at(row + 1, column + 1) + 1
            : Math.max(at(row + 1, column), at(row, column + 1));

    let [row, column] = [0, 0];
    while (row < old.length || column < fresh.length) {
      const [was, is] = [old[row], fresh[column]];
      if (was !== undefined && was === is) {
        tell('both', was);
        row += 1;
        column += 1;
      } else if (was !== undefined && (is === undefined || at(row + 1, column) >= at(row, column + 1))) {
        tell('old', was);
        row += 1;
      } else if (is !== undefined) {
        tell('new', is);
        column += 1;
      }
    }
  }

  /**
   * How many words have changed. A replaced one counts once, and so does one that only went or came. Null for
   * texts that are too long.
   */
  function changedWords(before: string, after: string): number | null {
    const [old, fresh] = [tokenize(before), tokenize(after)];
    if (old.length * fresh.length > MOST_CELLS) return null;
    const count = { old: 0, new: 0 };
    compare(old, fresh, (of, token) => {
      if (of !== 'both' && token.trim()) count[of] += Math.max(1, countWords(token));
    });
    return Math.max(count.old, count.new);
  }

  /**
   * Where two texts differ, by whole words, in order. A text that has as many lines as before keeps each of them, unless
   * one went and another came, and those between moved. In others a line break is a word like any other, unless
   * `asWhole` asks for all lines that differ as one stretch.
   */
  function differences(before: string, after: string, { asWhole = false } = {}): Difference[] {
    const [old, fresh] = [before.split('\n'), after.split('\n')];
    const lines = changedLines(old, fresh);
    const within = old.length === fresh.length ? changedWithinLines(old, fresh) : undefined;
    const isKept = (found: readonly Difference[]) => keptShare(lines, found) >= LEAST_KEPT;
    // In another order, each place is filled anew.
    if (within && (isKept(within) || fresh.every((line) => old.includes(line)))) return within;
    const across = asWhole ? [] : changedAcrossLines(before, after, lines);
    // A text that was written anew has nothing but chance words in common with the old one.
    return isKept(across) ? across : (within ?? [lines]);
  }

  function changedWithinLines(old: readonly string[], fresh: readonly string[]): Difference[] {
    let [start, newStart] = [0, 0];
    return old.flatMap((line, index) => {
      const newLine = fresh[index] ?? '';
      const found = line === newLine ? [] : changedStretches(line, newLine, start, newStart);
      start += line.length + 1;
      newStart += newLine.length + 1;
      return found;
    });
  }

  /**
   * The same for a text that was written anew, maybe in another language, where some phrases must find their place
   * again. They are looked for by their letters, as their neighbours tell nothing, but never beyond those in `kept`, which
   * still stand there word for word. `missing` counts the others.
   */
  function differencesAround(
    before: string,
    after: string,
    phrases: readonly Stretch[],
    kept: readonly Stretch[] = [],
  ): { found: Difference[]; missing: number } {
    const found: Difference[] = [];
    const mayMove = linesOf(before, after);
    const changed = differences(before, after);
    let wordEnd = 0;
    const borders = new Set([0, ...tokenize(before).map(({ length }) => (wordEnd += length))]);
    let [at, newAt, missing] = [0, 0, 0];
    function goTo(start: number, newStart: number): void {
      for (const each of differences(before.slice(at, start), after.slice(newAt, newStart)))
        found.push({
          start: at + each.start,
          end: at + each.end,
          newStart: newAt + each.newStart,
          newEnd: newAt + each.newEnd,
        });
    }
    const fixed = kept.flatMap(({ start, end }) => {
      const words = before.slice(start, end);
      const newStart = after.indexOf(words);
      const isOnce = newStart >= 0 && newStart === after.lastIndexOf(words);
      return isOnce ? [{ start, end, newStart, newEnd: newStart + words.length }] : [];
    });
    for (const { start, end } of phrases) {
      // Within one that has its place.
      if (start < at) continue;
      const phrase = before.slice(start, end);
      const line = lineAt(before, start);
      const isWhole = borders.has(start) && borders.has(end);
      const corrected = isWhole && correctedPhrase({ start, end }, before, after, changed);
      // A part of a word is like too many others.
      const from = Math.max(newAt, ...fixed.filter((each) => each.end <= start).map(({ newEnd }) => newEnd));
      const to = Math.min(
        after.length,
        ...fixed.filter((each) => each.start >= end).map(({ newStart }) => newStart),
      );
      const place =
        corrected && corrected.start >= newAt
          ? corrected
          : isWhole &&
            placeOf(phrase, after.slice(0, to), from, (newStart) => mayMove(line, lineAt(after, newStart)));
      if (!place) {
        missing += 1;
        continue;
      }
      goTo(start, place.start);
      if (after.slice(place.start, place.end) !== phrase)
        found.push({ start, end, newStart: place.start, newEnd: place.end });
      [at, newAt] = [end, place.end];
    }
    goTo(before.length, after.length);
    return { found, missing };
  }

  /** Where a phrase stands that still has most of its letters, in a line that was only corrected. */
  function correctedPhrase(
    { start, end }: Stretch,
    before: string,
    after: string,
    changed: readonly Difference[],
  ): Stretch | undefined {
    function placeAfter(border: number): number | undefined {
      let place = border;
      for (const each of changed) {
        const isAt = each.start === border && each.end === border;
        if (isAt || (each.start < border && border < each.end)) return undefined;
        if (each.end <= border) place = border + each.newEnd - each.end;
      }
      return place;
    }
    const [newStart, newEnd] = [placeAfter(start), placeAfter(end)];
    if (newStart === undefined || newEnd === undefined) return undefined;
    const lineOf = (text: string, index: number) => text.split('\n')[lineAt(text, index)] ?? '';
    const letters = (text: string, from: number, to: number) => [...text.slice(from, to)];
    const isAlike =
      likeness(lineOf(before, start), lineOf(after, newStart)) >= LEAST_LIKENESS &&
      likenessOf(letters(before, start, end), letters(after, newStart, newEnd)) >= LEAST_LIKENESS;
    return isAlike ? { start: newStart, end: newEnd } : undefined;
  }

  /** Narrows a difference to the letters of a word that differ, from the first to the last. */
  function differingLetters(found: Difference, before: string, after: string): Difference {
    const old = [...before.slice(found.start, found.end)];
    const fresh = [...after.slice(found.newStart, found.newEnd)];
    const [head, tail] = sameEnds(old, fresh);
    const first = old.slice(0, head).join('').length;
    const last = old.slice(old.length - tail).join('').length;
    return {
      start: found.start + first,
      end: found.end - last,
      newStart: found.newStart + first,
      newEnd: found.newEnd - last,
    };
  }

  const lineAt = (text: string, index: number) => text.slice(0, index).split('\n').length - 1;

  /** Whether the words of an old line may stand in a new one: not when that is another old line, as far as can be told. */
  function linesOf(before: string, after: string): (line: number, newLine: number) => boolean {
    const [old, fresh] = [before, after].map((text) => text.split('\n').map(letterPairs)) as [
      string[][],
      string[][],
    ];
    return (line, newLine) => {
      const alike = old.map((each) => likenessOf(each, fresh[newLine] ?? []));
      const own = alike[line] || 0;
      const isElsewhere = old.length === fresh.length && line !== newLine && own < LEAST_LIKENESS;
      return !isElsewhere && !alike.some((likeness) => likeness > Math.max(LEAST_LIKENESS, own));
    };
  }

  /** The words in a text, from an offset on, that are most like a phrase and hold most of its longest word. */
  function placeOf(
    phrase: string,
    text: string,
    from: number,
    isPossible: (start: number) => boolean,
  ): Stretch | undefined {
    const wanted = letterPairs(phrase);
    const longest = tokenize(phrase).reduce((one, other) => (other.length > one.length ? other : one), '');
    const core = letterPairs(longest);
    const most = countWords(phrase) + 2;
    const words: Stretch[] = [];
    let end = from;
    for (const token of tokenize(text.slice(from))) {
      end += token.length;
      if (/[\p{L}\p{N}]/u.test(token)) words.push({ start: end - token.length, end });
    }
    let best: (Stretch & { likeness: number }) | undefined;
    for (const [index, { start }] of words.entries())
      for (const last of words.slice(index, index + most)) {
        const pairs = letterPairs(text.slice(start, last.end));
        const likeness = likenessOf(wanted, pairs);
        if (likeness < LEAST_LIKENESS || likeness <= (best?.likeness ?? 0)) continue;
        if (inCommon(core, pairs) >= core.length * LEAST_LIKENESS && isPossible(start))
          best = { start, end: last.end, likeness };
      }
    return best;
  }

  function letterPairs(text: string): string[] {
    const words = text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
    return words.flatMap((word) =>
      word.length === 1 ? [word] : Array.from({ length: word.length - 1 }, (_, at) => word.slice(at, at + 2)),
    );
  }

  const likenessOf = (one: readonly string[], other: readonly string[]) =>
    (2 * inCommon(one, other)) / (one.length + other.length);

  /** How many of their pairs of letters two texts have in common, from 0 to 1. */
  const likeness = (one: string, other: string) => likenessOf(letterPairs(one), letterPairs(other)) || 0;

  function inCommon(one: readonly string[], other: readonly string[]): number {
    const left = new Map<string, number>();
    for (const pair of other) left.set(pair, (left.get(pair) ?? 0) + 1);
    return one.filter((pair) => {
      const count = left.get(pair) ?? 0;
      left.set(pair, count - 1);
      return count > 0;
    }).length;
  }

  /** What differs between two texts, from the first to the last word that does. */
  function difference(before: string, after: string): Difference | undefined {
    const found = differences(before, after);
    const [first, last] = [found[0], found.at(-1)];
    return first && last && { ...last, start: first.start, newStart: first.newStart };
  }

  /** Where a caret in the old text stands in the new one. */
  function movedCaret(caret: number, before: string, after: string): number {
    let place = caret;
    for (const { start, end, newStart, newEnd } of differences(before, after)) {
      if (start >= caret && end !== caret) continue;
      const isWithin = caret < end && before.slice(start, end).includes('\n');
      place = isWithin
        ? endOfLikeLine(caret, before, after, newStart, newEnd)
        : newEnd + Math.max(0, caret - end);
    }
    return place;
  }

  /**
   * Where the caret belongs after a change. Of lines that were written anew together, it stays in its own, as
   * far as that can be told.
   */
  function endOfLikeLine(caret: number, before: string, after: string, from: number, to: number): number {
    const own = before.split('\n')[lineAt(before, caret)] ?? '';
    let [best, place, end] = [0, to, from];
    for (const line of after.slice(from, to).split('\n')) {
      end += line.length;
      const alike = likeness(own, line);
      if (alike > best) [best, place] = [alike, end];
      end += 1;
    }
    return place;
  }

  function changedStretches(line: string, newLine: string, start: number, newStart: number): Difference[] {
    const [whole, newWhole] = [tokenize(line), tokenize(newLine)];
    const [head, tail] = sameEnds(whole, newWhole);
    const old = whole.slice(head, whole.length - tail);
    const fresh = newWhole.slice(head, newWhole.length - tail);
    const skipped = whole.slice(0, head).join('').length;
    let [at, newAt] = [start + skipped, newStart + skipped];
    if (old.length * fresh.length > MOST_CELLS_OF_A_LINE)
      return [
        { start: at, end: at + old.join('').length, newStart: newAt, newEnd: newAt + fresh.join('').length },
      ];
    const found: { start: number; end: number; newStart: number; newEnd: number }[] = [];
    let isSame = true;
    compare(old, fresh, (of, { length }) => {
      if (isSame && of !== 'both') found.push({ start: at, end: at, newStart: newAt, newEnd: newAt });
      isSame = of === 'both';
      if (of !== 'new') at += length;
      if (of !== 'old') newAt += length;
      if (!isSame) Object.assign(found.at(-1) ?? {}, { end: at, newEnd: newAt });
    });
    return found;
  }

  /** How much of the shorter text stands in the other one. */
  function keptShare({ start, end, newStart, newEnd }: Difference, found: readonly Difference[]): number {
    const changed = found.reduce((sum, each) => sum + each.end - each.start, 0);
    return found.length && (end - start - changed) / Math.min(end - start, newEnd - newStart);
  }

  function changedAcrossLines(before: string, after: string, lines: Difference): Difference[] {
    const { start, end, newStart, newEnd } = lines;
    const found: Difference[] = [];
    for (const each of changedStretches(
      before.slice(start, end),
      after.slice(newStart, newEnd),
      start,
      newStart,
    )) {
      const last = found.at(-1);
      // A line break alone between two changes is no place to keep, unless it still parts the same two lines.
      const isParting = last && /^\s*\n\s*$/.test(before.slice(last.end, each.start));
      const moved = isParting && before.slice(last.start, last.end) + after.slice(last.newStart, last.newEnd);
      if (isParting && /\n/.test(moved + before.slice(each.start, each.end)))
        found[found.length - 1] = { ...each, start: last.start, newStart: last.newStart };
      else found.push(each);
    }
    return found.map((each) => behindLine(before, after, each));
  }

  /**
   * Moves a difference of whole lines. Those that only came or went begin with the line break before them, as
   * when a person adds or deletes them.
   */
  function behindLine(before: string, after: string, found: Difference): Difference {
    const { start, end, newStart, newEnd } = found;
    if (start < end && newStart < newEnd) return found;
    const moving = before.slice(start, end) + after.slice(newStart, newEnd);
    const breaks = (text: string) => /\n*$/.exec(text)?.[0].length ?? 0;
    const by = Math.min(breaks(moving), breaks(before.slice(0, start)));
    return { start: start - by, end: end - by, newStart: newStart - by, newEnd: newEnd - by };
  }

  /** How many members are the same at the beginning, and how many at the end. */
  function sameEnds(old: readonly string[], fresh: readonly string[]): [head: number, tail: number] {
    const most = Math.min(old.length, fresh.length);
    let [head, tail] = [0, 0];
    while (head < most && old[head] === fresh[head]) head += 1;
    while (tail < most - head && old.at(-1 - tail) === fresh.at(-1 - tail)) tail += 1;
    return [head, tail];
  }

  /**
   * What differs between two texts, from the first to the last line that does. Such a stretch begins and ends
   * with lines that hold something.
   */
  function changedLines(old: readonly string[], fresh: readonly string[]): Difference {
    const most = Math.min(old.length, fresh.length);
    let [head, tail] = sameEnds(old, fresh);
    // Neither side is empty, or a line break would be left over.
    while (head + tail >= most && head + tail > 0) {
      if (head > 0) head -= 1;
      else tail -= 1;
    }
    while (head > 0 && !old[head]?.trim()) head -= 1;
    while (tail > 0 && !old.at(-1 - tail)?.trim()) tail -= 1;
    const lengthOf = (lines: readonly string[]) => lines.reduce((sum, { length }) => sum + length + 1, 0);
    const start = lengthOf(old.slice(0, head));
    const rest = lengthOf(old.slice(old.length - tail));
    return {
      start,
      end: old.join('\n').length - rest,
      newStart: start,
      newEnd: fresh.join('\n').length - rest,
    };
  }

  /**
   * Whether a selection means something. An accidental drag over a letter or over punctuation selects
   * nothing.
   */
  function isMeaningful(text: string): boolean {
    return text.trim().length >= 2 && /[\p{L}\p{N}]/u.test(text);
  }

  function preview(text: string): string {
    const line = text.replace(/\s+/g, ' ').trim();
    return line.length > PREVIEW_CHARS ? `${line.slice(0, PREVIEW_CHARS - 1).trimEnd()}…` : line;
  }

  return {
    countWords,
    changedWords,
    differences,
    differencesAround,
    differingLetters,
    difference,
    likeness,
    movedCaret,
    isMeaningful,
    preview,
  };
}
