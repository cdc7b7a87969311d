import type { Difference, TextMeasures } from '#shared/writing/text-measures.in-page.ts';
import type { FieldText, TextRange } from './field-text.in-page.ts';
import type { FieldHandle } from './fields.in-page.ts';

/** A line that holds something. */
interface Line {
  readonly text: string;
  readonly start: number;
  readonly end: number;
  /** Below a blank one. */
  readonly isApart: boolean;
}

interface OldLine extends Line {
  /** In how many lists it is, one within the other. */
  readonly depth: number;
  readonly isInTable: boolean;
}

/** Old lines that have become new ones: one of each, or one that was parted, or two that were joined. */
interface Match {
  readonly from: number;
  readonly to: number;
  readonly newFrom: number;
  readonly newTo: number;
}

/** An answer whose lines go into a list or stay outside. */
export interface ListPlan {
  /** The answer, with blank lines only where they stay, and without what comes later. */
  readonly text: string;
  /** What stands for the same as before, and may have other words. */
  readonly kept: readonly Difference[];
  /** Lines that came or went. */
  readonly moved: readonly Difference[];
  /** Of each line that holds something, whether it is an item of a list. */
  readonly areItems: readonly boolean[];
  /** What goes in behind a line as soon as that one has been taken out of a list. */
  readonly later: readonly { readonly line: number; readonly text: string }[];
}

export type Lists = ReturnType<typeof createLists>;

/**
 * Lists in a field, and which lines of an answer belong there: its text shows neither bullets nor where a list ends.
 * Lines are matched for tables, too, so that each cell gets its own words.
 *
 * Runs in websites as source text.
 */
export function createLists(text: FieldText, { likeness }: Pick<TextMeasures, 'likeness'>) {
  const LEAST_LIKENESS = 0.5;
  /** What it is worth to match two lines that have nothing in common, and may be each other's translation. */
  const UNLIKE = 0.01;
  /** The most pairs of lines that are compared. Longer texts take too long. */
  const MOST_PAIRS = 10_000;
  /** How many old lines may become how many new ones. */
  const STEPS = [
    [1, 1],
    [1, 2],
    [2, 1],
    [0, 1],
    [1, 0],
  ] as const;
  const MARK = /^(?:[-*•–]|\d{1,3}[.)])[^\S\n]+/;
  /** A list in plain text, with the blank lines around it. */
  const MARKED_LIST = /^(?:\s*(?:[-*•–]|\d{1,3}[.)])[^\S\n]+\S.*(?:\n|$))+\n*/gm;

  function itemAround(node: Node, root: Element): Element | undefined {
    const item = (node instanceof Element ? node : node.parentElement)?.closest('li');
    return item && root.contains(item) ? item : undefined;
  }

  /** How often a line follows another one within the same item of a list. */
  function linesWithinItems(field: FieldHandle): number {
    const { parts, text: whole } = text.modelIn(field) ?? { parts: [], text: '' };
    return parts.filter(({ node, to }, index) => {
      const next = parts[index + 1];
      if (!next || !whole.slice(to, next.from).includes('\n')) return false;
      const item = itemAround(node, field.element);
      return item !== undefined && item === itemAround(next.node, field.element);
    }).length;
  }

  /** Lines as items of the list in which something is selected. */
  function asItems(lines: string, root: Element): string | undefined {
    const { startContainer, endContainer } = getSelection()?.getRangeAt(0) ?? {};
    const [first, last] = [startContainer, endContainer].map((node) => node && itemAround(node, root));
    const list = first?.parentElement;
    if (!first || !list || list !== last?.parentElement) return undefined;
    const box = first.querySelector('input');
    const hasBoxes = box && itemAround(box, root) === first && text.isTickBox(box, root);
    const copy = list.cloneNode() as Element;
    for (const line of lines.split(/\n+/)) {
      const item = document.createElement('li');
      if (hasBoxes) {
        item.dataset.type = 'taskItem';
        item.innerHTML = '<input type="checkbox">';
      }
      // White space at the ends and beside other would get lost.
      item.append(line.replace(/^ | $| (?= )/g, '\u00a0'));
      copy.append(item);
    }
    return copy.outerHTML;
  }

  function linesOf(whole: string): Line[] {
    return [...whole.matchAll(/[^\n]*\S[^\n]*/g)].map(({ 0: line, index }) => ({
      text: line,
      start: index,
      end: index + line.length,
      isApart: /\n\s*\n$/.test(whole.slice(0, index)),
    }));
  }

  /** The lines of a stretch of a field, and which of them are items. */
  function linesIn(field: FieldHandle, start: number, end: number): OldLine[] {
    const { parts, text: whole } = text.modelIn(field) ?? { parts: [], text: '' };
    return linesOf(whole.slice(start, end)).map((line) => {
      const part = parts.find(({ to }) => start + line.start < to);
      const cell = part?.node.parentElement?.closest('td, th');
      const isInTable = cell ? field.element.contains(cell) : false;
      return { ...line, isInTable, depth: part ? depthOf(part.node, field.element) : 0 };
    });
  }

  function depthOf(node: Node, root: Element): number {
    const item = itemAround(node, root);
    return item?.parentNode ? 1 + depthOf(item.parentNode, root) : 0;
  }

  const isItem = (line: OldLine | undefined) => line !== undefined && line.depth > 0;
  const isHeading = (line: Line | undefined) => /[:：]\s*$/.test(line?.text ?? '');
  const isSentence = (line: Line | undefined) => /[.!?。！？]\s*$/.test(line?.text ?? '');

  /**
   * Finds out which old line has become which new one, in order; the others went or came. Those that have
   * nothing in common belong together, too, where they may be translations.
   */
  function matchLines(old: readonly OldLine[], fresh: readonly Line[]): Match[] {
    const hasCloseLines = fresh.some(({ isApart }, line) => line > 0 && !isApart);
    const isBelowList = (line: number) => !isItem(old[line]) && isItem(old[line - 1]);
    function worthOf({ from, to, newFrom, newTo }: Match): number {
      const [was, is] = [old.slice(from, to), fresh.slice(newFrom, newTo)];
      if (was.length === 0 || is.length === 0) return 0;
      const [one, other] = [was, is].map((lines) => lines.map((line) => line.text).join(' ')) as [
        string,
        string,
      ];
      const isSingle = was.length === is.length;
      // What comes beside a cell stands outside, and two of them are never one.
      if (!isSingle && was.some((line) => line.isInTable)) return Number.NEGATIVE_INFINITY;
      // What announces a list is no item of it.
      if (!isSingle && isItem(was[0]) && isHeading(is[0]) && !isHeading(was[0]))
        return Number.NEGATIVE_INFINITY;
      const alike = one === other ? 1 : likeness(one, other);
      // Two lines are parted or joined when both have a share in it.
      const isShared = () =>
        was.every((line) => is.every((newLine) => likeness(line.text, newLine.text) < alike));
      if (alike >= LEAST_LIKENESS && (isSingle || isShared())) return alike * (one.length + other.length);
      const [line, newLine] = [was[0], is[0]];
      const isApart = newLine?.isApart === true && hasCloseLines;
      const isWithinList = isItem(line) && isItem(old[from - 1]);
      if (!isSingle || (isWithinList && isApart)) return Number.NEGATIVE_INFINITY;
      const isSameKind = isHeading(line) === isHeading(newLine) && isBelowList(from) === isApart;
      return isSameKind ? UNLIKE : UNLIKE / 2;
    }

    const best: { worth: number; match?: Match }[][] = [];
    for (let from = old.length; from >= 0; from--) {
      const row: (typeof best)[number] = [];
      best[from] = row;
      for (let newFrom = fresh.length; newFrom >= 0; newFrom--) {
        let found: (typeof row)[number] = { worth: Number.NEGATIVE_INFINITY };
        for (const [lines, newLines] of STEPS) {
          const match = { from, to: from + lines, newFrom, newTo: newFrom + newLines };
          const rest = best[match.to]?.[match.newTo];
          if (!rest) continue;
          const worth = worthOf(match) + rest.worth;
          // What came below a list stands before what was there, as one more item, unless it is a sentence and they aren't.
          const isLikeItems = !isSentence(fresh[newFrom]) || isSentence(old[from - 1]);
          const isPreferred = worth === found.worth && lines === 0 && isBelowList(from) && isLikeItems;
          if (worth > found.worth || isPreferred) found = { worth, match };
        }
        row[newFrom] = found.match ? found : { worth: 0 };
      }
    }
    const matches: Match[] = [];
    for (let match = best[0]?.[0]?.match; match; match = best[match.to]?.[match.newTo]?.match)
      if (match.from < match.to && match.newFrom < match.newTo) matches.push(match);
    return outsideLists(old, fresh, matches);
  }

  /**
   * Moves matches out of lists. A sentence that has taken in a list and a line beside it stands in the place
   * of that line.
   */
  function outsideLists(old: readonly OldLine[], fresh: readonly Line[], matches: readonly Match[]): Match[] {
    let free = 0;
    return matches.map((match, index) => {
      const [item, sentence] = [old[match.from], fresh[match.newFrom]];
      const end = matches[index + 1]?.from ?? old.length;
      const isTakenIn = (line: OldLine) =>
        !isItem(line) &&
        likeness(`${line.text} ${item?.text}`, sentence?.text ?? '') >
          likeness(item?.text ?? '', sentence?.text ?? '');
      const beside = isItem(item) ? old.slice(free, end).findIndex(isTakenIn) : -1;
      const place = beside < 0 ? match : { ...match, from: free + beside, to: free + beside + 1 };
      free = place.to;
      return place;
    });
  }

  /**
   * Which new lines are items. One beside an item is, too, unless a blank line parts them. Where there are
   * blank lines between items, they mean nothing.
   */
  function itemsAmong(old: readonly OldLine[], fresh: readonly Line[], matches: readonly Match[]): boolean[] {
    const areItems: (boolean | undefined)[] = fresh.map(() => undefined);
    for (const { from, newFrom, newTo } of matches) areItems.fill(isItem(old[from]), newFrom, newTo);
    const areAllApart = fresh.some(({ isApart }, line) => isApart && areItems[line] && areItems[line - 1]);
    const isParted = (line: number) => !areAllApart && fresh[line]?.isApart === true;
    for (const line of fresh.keys())
      if (areItems[line] === undefined && areItems[line - 1] && !isParted(line)) areItems[line] = true;
    for (const line of [...fresh.keys()].reverse())
      if (areItems[line] === undefined)
        areItems[line] = areItems[line + 1] === true && !isParted(line + 1) && !isHeading(fresh[line]);
    return areItems.map(Boolean);
  }

  /**
   * The answer without the marks of lists. An editor draws those itself, so an answer that brings them would
   * show both. Those of other lines stay: they are all that is seen of a new list.
   */
  function withoutMarks(field: FieldHandle, { start, end, text: was }: TextRange, answer: string): string {
    const old = linesIn(field, start, end);
    if (!old.some(isItem) || was.match(MARKED_LIST) || !answer.match(MARKED_LIST)) return answer;
    const unmark = (isDrawn: (line: number) => boolean) =>
      answer.replace(MARKED_LIST, (list, offset: number) => {
        const [above = ''] = /^(?:[^\S\n]*\n)*/.exec(list) ?? [];
        const [below = ''] = /\n*$/.exec(list) ?? [];
        const first = linesOf(answer.slice(0, offset)).length;
        const items = list.trim().split(/\s*\n\s*/);
        const lines = items.map((item, index) => (isDrawn(first + index) ? item.replace(MARK, '') : item));
        // Without its marks, only a blank line tells where it ends.
        const isEndSeen = !isDrawn(first + items.length - 1) || offset + list.length === answer.length;
        return above + lines.join('\n') + (isEndSeen ? below : '\n\n');
      });
    const bare = unmark(() => true);
    const fresh = linesOf(bare);
    if (old.length * fresh.length > MOST_PAIRS) return bare;
    const areItems = itemsAmong(old, fresh, matchLines(old, fresh));
    return unmark((line) => areItems[line] === true);
  }

  /** A text of its own below a list, and not within. */
  function planBelow(field: FieldHandle, index: number, addition: string): ListPlan | undefined {
    const whole = text.read(field);
    const [above, below] = [linesIn(field, 0, index).at(-1), linesIn(field, index, whole.length)[0]];
    const [first] = linesOf(addition);
    if (!first?.isApart || above?.end !== index || !isItem(above) || isItem(below)) return undefined;
    const planned = `\n${first.text}`;
    const rest = addition.slice(first.end);
    return {
      text: planned,
      kept: [],
      moved: [{ start: 0, end: 0, newStart: 0, newEnd: planned.length }],
      areItems: [false],
      later: rest.trim() ? [{ line: 0, text: rest }] : [],
    };
  }

  /**
   * Plans how the lines of lists and tables get their places. Undefined without a list or table, and where
   * each line has its place already.
   */
  function planFor(field: FieldHandle, range: TextRange, answer: string): ListPlan | undefined {
    if (field.kind !== 'contenteditable') return undefined;
    if (!range.text) return planBelow(field, range.start, answer);
    const [old, fresh] = [linesIn(field, range.start, range.end), linesOf(answer)];
    if (!old.some((line) => isItem(line) || line.isInTable) || old.length * fresh.length > MOST_PAIRS)
      return undefined;
    const matches = matchLines(old, fresh);
    const isClose = !range.text.includes('\n\n');
    const areAllMatched = matches.length === old.length && matches.length === fresh.length;
    if (matches.length === 0 || (areAllMatched && isClose)) return undefined;

    const areItems = itemsAmong(old, fresh, matches);
    const kept: Difference[] = [];
    const moved: Difference[] = [];
    const placed: boolean[] = [];
    const later: { line: number; text: string }[] = [];
    let planned = '';
    /** Adds new lines to the plan, with what parts them. Beside an item, all begin as items. */
    function write(from: number, to: number, isBesideItem = false): void {
      for (let line = from; line < to; line++) {
        const isPlain = !areItems[line] && !areItems[line - 1];
        if (line > from) planned += breakBefore(line, isPlain);
        planned += fresh[line]?.text;
        placed.push(areItems[line] === true);
        const rest = fresh.slice(line + 1, to);
        if (!isBesideItem || rest.length === 0 || areItems.slice(line, to).some(Boolean)) continue;
        const text = rest.map((each, index) => breakBefore(line + 1 + index, true) + each.text).join('');
        later.push({ line: placed.length - 1, text });
        return;
      }
    }
    const breakBefore = (line: number, isPlain: boolean) =>
      isPlain && !isClose && fresh[line]?.isApart ? '\n\n' : '\n';

    let [line, newLine] = [0, 0];
    // Each turn plans what came and went before the next match, and then that match itself.
    for (const next of [...matches, undefined]) {
      const { from, newFrom } = next ?? { from: old.length, newFrom: fresh.length };
      const [above, below] = [old[line - 1], next && old[from]];
      // Each new line goes to the neighbour that is in a list as it is, or isn't.
      const came = areItems.slice(newLine, newFrom);
      const other = came.findIndex((each) => each !== isItem(above));
      const isForBelow = below && other >= 0 && came.slice(other).every((each) => each === isItem(below));
      /** The new lines before this one go behind the line above, the others before the one below. */
      const middle = !above ? newLine : isForBelow ? newLine + other : newFrom;

      let at = above?.end ?? 0;
      if (above && (line < from || newLine < middle)) {
        const [start, newStart] = [at, planned.length];
        at = old[from - 1]?.end ?? at;
        if (newLine < middle) {
          planned += breakBefore(newLine, !areItems[newLine] && !isItem(above));
          write(newLine, middle, isItem(above));
        }
        moved.push({ start, end: at, newStart, newEnd: planned.length });
      }
      const end = below?.start ?? range.text.length;
      // Lines that went from the very beginning go with the break behind them.
      const isFirstGone = !above && line < from;
      const last = isFirstGone ? (old[0]?.start ?? 0) : end;
      planned += range.text.slice(at, last);
      if (below && (middle < newFrom || isFirstGone)) {
        const newStart = planned.length;
        write(middle, newFrom, isItem(below));
        if (middle < newFrom) planned += breakBefore(newFrom, !areItems[newFrom] && !areItems[newFrom - 1]);
        moved.push({ start: last, end, newStart, newEnd: planned.length });
      }
      if (!next || !below) continue;
      const newStart = planned.length;
      write(next.newFrom, next.newTo);
      kept.push({
        start: below.start,
        end: old[next.to - 1]?.end ?? below.end,
        newStart,
        newEnd: planned.length,
      });
      [line, newLine] = [next.to, next.newTo];
    }
    return { text: planned, kept, moved, areItems: placed, later };
  }

  /** Tells in how many lists each line is. */
  const depthsIn = (field: FieldHandle) =>
    linesIn(field, 0, text.read(field).length)
      .map(({ depth }) => depth)
      .join();

  return { depthsIn, linesWithinItems, asItems, linesIn, withoutMarks, planFor };
}
