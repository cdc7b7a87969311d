import type { Difference, Stretch, TextMeasures } from '#shared/writing/text-measures.in-page.ts';
import type { FieldPlaces } from './field-places.in-page.ts';
import type { FieldText, TextModel, TextPart, TextRange } from './field-text.in-page.ts';
import type { FieldHandle } from './fields.in-page.ts';
import type { ListPlan } from './lists.in-page.ts';

/** A stretch of a field's text that is written anew. */
export interface Edit extends TextRange {
  readonly replacement: string;
  /** Each of its line breaks begins a paragraph. */
  readonly isParagraphs?: boolean;
  /** For new words beside a link or format at a line's start or end: it and they, as they would be copied. */
  readonly markup?: string;
}

interface Plan {
  readonly edits: readonly Edit[];
  /** A link or format may be on other words afterwards. */
  readonly isFormatMoved: boolean;
}

export type EditPlans = ReturnType<typeof createEditPlans>;

/**
 * Plans which stretches of a text are written anew for an answer, so that links, formats, lists and tables stay.
 *
 * Runs in websites as source text.
 */
export function createEditPlans(
  text: FieldText,
  { lockedAround, rangeBetween, crossesExcluded, placeAt }: FieldPlaces,
  {
    differences,
    differencesAround,
    differingLetters,
  }: Pick<TextMeasures, 'differences' | 'differencesAround' | 'differingLetters'>,
) {
  const INLINE_FORMATS = 'a[href], b, strong, i, em, u, s, code';
  /** The most edits that an answer may take. More would take longer than anybody waits. */
  const MOST_EDITS = 60;
  /** Whether lines are several paragraphs without blank lines between them. */
  const isClose = (lines: string) => lines.includes('\n') && !lines.includes('\n\n');

  /**
   * Finds links and formats with words written anew on both sides of a border: it is a matter of chance which
   * of them will be on it. The last of the edits comes first.
   */
  function looseFormats(field: FieldHandle, edits: readonly Edit[]): Stretch[] {
    const { parts, text: before } = text.modelIn(field) ?? { parts: [], text: '' };
    const loose = new Map<Element, Stretch>();
    for (const [index, { start, end }] of edits.entries()) {
      const next = edits[index - 1];
      const isBeside = next && /^[^\S\n]*$/.test(before.slice(end, next.start));
      const replaced = parts.filter(({ from, to }) => from < (isBeside ? next.end : end) && to > start);
      for (const { node } of replaced) {
        const format = node.parentElement?.closest(INLINE_FORMATS);
        if (!format || replaced.every((other) => format.contains(other.node))) continue;
        const own = parts.filter((part) => format.contains(part.node));
        loose.set(format, { start: own[0]?.from ?? start, end: own.at(-1)?.to ?? end });
      }
    }
    return [...loose.values()].sort((one, other) => one.start - other.start);
  }

  /** The words with a link or format that no edit touches. */
  function keptFormats(field: FieldHandle, edits: readonly Edit[]): Stretch[] {
    return (text.modelIn(field)?.parts ?? [])
      .filter(({ node }) => node.parentElement?.closest(INLINE_FORMATS))
      .filter(({ from, to }) => edits.every(({ start, end }) => end <= from || to <= start))
      .map(({ from, to }) => ({ start: from, end: to }));
  }

  /** Those stretches that lie in a part of a text, by their places in it. */
  const within = (stretches: readonly Stretch[], from: number, to: number): Stretch[] =>
    stretches
      .filter(({ start, end }) => from <= start && end <= to)
      .map(({ start, end }) => ({ start: start - from, end: end - from }));

  /**
   * Plans the edits that turn the old text into the answer. Links and formats stay on their words, also where
   * those were translated, as far as they can be made out.
   */
  function planFor(
    field: FieldHandle,
    range: TextRange,
    replacement: string,
    { asWhole = false, list }: { asWhole?: boolean; list: ListPlan | undefined },
  ): Plan {
    const { start, end, text: old } = range;
    if (!old && (!list || asWhole)) return { edits: [{ ...range, replacement }], isFormatMoved: false };
    // Where the paragraphs of a rich text have no blank lines between them, those of an answer mean nothing.
    const joined = replacement.replace(/\n+/g, '\n');
    const isSpaced =
      text.hasParagraphs(field) &&
      !old.includes('\n\n') &&
      (list !== undefined || isClose(old) || !/[^\n]\n[^\n]/.test(replacement));
    const fresh = list?.text ?? (isSpaced ? joined : replacement);
    /** Compares the two texts where that is needed. Lines that came or went have their places already. */
    function compare(
      measure: (was: string, is: string, offset: number) => readonly Difference[],
    ): Difference[] {
      const whole = { start: 0, end: old.length, newStart: 0, newEnd: fresh.length };
      const kept = (!asWhole && list?.kept) || [whole];
      const found = kept.flatMap((each) =>
        measure(old.slice(each.start, each.end), fresh.slice(each.newStart, each.newEnd), each.start).map(
          (one) => ({
            start: each.start + one.start,
            end: each.start + one.end,
            newStart: each.newStart + one.newStart,
            newEnd: each.newStart + one.newEnd,
          }),
        ),
      );
      const moved = (!asWhole && list?.moved) || [];
      return [...found, ...moved].sort(
        (one, other) => one.newStart - other.newStart || one.start - other.start,
      );
    }
    const plan = (found: readonly Difference[]) =>
      editsFor(field, range, fresh, found).map((edit) => ({ ...edit, isParagraphs: isSpaced }));
    const edits = plan(compare((was, is) => differences(was, is, { asWhole })));
    const loose = looseFormats(field, edits);
    if (loose.length === 0 || asWhole) return { edits, isFormatMoved: loose.length > 0 };
    const phrases = within(loose, start, end);
    const kept = within(keptFormats(field, edits), start, end);
    let missing = 0;
    const found = compare((was, is, offset) => {
      const part = (each: readonly Stretch[]) => within(each, offset, offset + was.length);
      const around = differencesAround(was, is, part(phrases), part(kept));
      missing += around.missing;
      return around.found;
    });
    const isParted = old.split('\n').length !== fresh.split('\n').length;
    return {
      edits: missing > 0 && isParted ? edits : plan(found),
      isFormatMoved: missing > 0 || phrases.length < loose.length,
    };
  }

  /**
   * Plans the same change in another way, when an editor didn't take it in. One that is still busy does so
   * the second time, when it is given longer. But some of them part no paragraph in two at a blank line, and
   * some take in nothing but whole ones.
   */
  function otherPlanFor(
    field: FieldHandle,
    range: TextRange,
    replacement: string,
    attempt: 'late' | 'typed' | 'whole',
    { list, wasCrowded }: { list: ListPlan | undefined; wasCrowded: boolean },
  ): Plan | undefined {
    const isRich = text.hasParagraphs(field);
    if (attempt !== 'whole') {
      const isJoined = isRich && !range.text.includes('\n\n');
      const fresh = isJoined ? replacement.replace(/\n+/g, '\n') : replacement;
      const plan = planFor(field, range, fresh, { list });
      return wasCrowded
        ? plan
        : { ...plan, edits: plan.edits.map((edit) => ({ ...edit, isParagraphs: false })) };
    }
    if (!isRich || range.text.split('\n').length === replacement.split('\n').length) return undefined;
    const plan = planFor(field, range, replacement, { asWhole: true, list });
    return plan.edits.some((edit) => crossesExcluded(field, edit)) ? undefined : plan;
  }

  /**
   * Makes the edits for the differences. Only what differs is written, so that links, formats and lists in
   * the rest stay what they are. The last comes first: that leaves the places of the others right.
   */
  function editsFor(
    field: FieldHandle,
    { start, text: old }: TextRange,
    replacement: string,
    differing: readonly Difference[],
  ): Edit[] {
    const parts = text.modelIn(field)?.parts;
    function areInOnePiece(one: Difference, other: Difference): boolean {
      if (!parts) return true;
      const [from, to] = [start + one.start, start + other.end];
      const part = parts.find((each) => each.from <= from && to <= each.to);
      // New words on both sides of a link or format are no part of it, nor is a new line below.
      const isAround =
        from === part?.from && to === part.to && one.end === one.start && other.end === other.start;
      const isBelow = replacement.slice(other.newStart, other.newEnd).includes('\n');
      const isFormatted = part?.node.parentElement?.closest(INLINE_FORMATS);
      return part !== undefined && !((isAround || isBelow) && isFormatted);
    }
    const found: Difference[] = [];
    for (const difference of differing) {
      const each = withinPart(
        field,
        belowTable(field, difference, old, replacement, start),
        old,
        replacement,
        start,
      );
      const last = found.at(-1);
      // A line feed that is written anew may become an element, which is no line break to every website.
      const isInLine = !parts || !old.slice(last?.end, each.start).includes('\n');
      if (last && isInLine && areInOnePiece(last, each))
        found[found.length - 1] = { ...each, start: last.start, newStart: last.newStart };
      else found.push(each);
    }
    while (found.length > MOST_EDITS) joinNearest(field, found, old, start);
    return found.reverse().flatMap((each) => {
      const { start: from, end: to, newStart, newEnd } = betweenParts(field, each, old, start);
      const edit = withLoneSpaces(field, {
        start: start + from,
        end: start + to,
        text: old.slice(from, to),
        replacement: replacement.slice(newStart, newEnd),
      });
      return withinFormat(field, edit).flatMap((one) => besideSpaces(field, one));
    });
  }

  /**
   * Takes the letters beside white space into an edit. Some editors drop it at the ends of what is pasted, or
   * make it one that doesn't break. Where paragraphs are joined, new words behind a link or format would take
   * that on.
   */
  function besideSpaces(field: FieldHandle, edit: Edit): Edit[] {
    const model = text.modelIn(field);
    if (!model || edit.markup) return [edit];
    let { start, end, text: old, replacement } = edit;
    const isAcrossLines = /\n/.test(old + replacement);
    const isFormatted = (part?: TextPart) => part?.node.parentElement?.closest(INLINE_FORMATS);
    const isPlain = (part: TextPart) =>
      !isFormatted(part) &&
      !lockedAround(part.node, field.element) &&
      // A letter keeps its colour.
      (isAcrossLines || (part.from <= start && end <= part.to));
    const next = model.parts.find(({ from, to }) => from <= end && end < to);
    // Of the spaces around new words the one before a link or format stays where it is.
    if (!old && next && isFormatted(next) && replacement.endsWith(' ') && model.text[start - 1] === ' ')
      [start, end, replacement] = [start - 1, end - 1, ` ${replacement.slice(0, -1)}`];
    const previous = model.parts.find(({ from, to }) => from < start && start <= to);
    if (/^\s/.test(replacement) && previous && isPlain(previous)) {
      const letter = [...model.text.slice(previous.from, start)].at(-1) ?? '';
      const isBeside = start - letter.length === previous.from;
      if (!isBeside || !isFormatted(model.parts.find(({ to }) => to === previous.from)))
        [start, old, replacement] = [start - letter.length, letter + old, letter + replacement];
    }
    if (/\s$/.test(replacement) && next && isPlain(next)) {
      // Some editors part a paragraph that gets another one above it, and take it whole.
      const isNewAbove = !old && end === next.from && /^\n|^$/.test(model.text.slice(next.to));
      const letter = isNewAbove
        ? model.text.slice(end, next.to)
        : ([...model.text.slice(end, next.to)][0] ?? '');
      [end, old, replacement] = [end + letter.length, old + letter, replacement + letter];
    }
    // The space at a piece's end may become such a one, too, unless the new words are followed by one.
    const behind = next && isPlain(next) ? model.text.slice(end, next.to) : '';
    const [mark = ''] = (old && replacement && /^[^\s\p{L}\p{N}]+(?=\s(?:.*\s)?$)/u.exec(behind)) || [];
    [end, old, replacement] = [end + mark.length, old + mark, replacement + mark];
    const [breaks = ''] = /^\n*/.exec(old) ?? [];
    if (!breaks || !replacement || replacement.includes('\n') || !isFormatted(previous))
      return [{ start, end, text: old, replacement }];
    const middle = start + breaks.length;
    return [
      { start: middle, end, text: old.slice(breaks.length), replacement },
      { start, end: middle, text: breaks, replacement: '' },
    ];
  }

  /**
   * Moves a change below a table. A line that came between that and what follows goes to the latter, and not
   * into the last cell.
   */
  function belowTable(
    field: FieldHandle,
    found: Difference,
    old: string,
    replacement: string,
    offset: number,
  ): Difference {
    let { start, end, newStart, newEnd } = found;
    const parts = text.modelIn(field)?.parts ?? [];
    const table = (part?: TextPart) => part?.node.parentElement?.closest('table');
    const above = table(parts.findLast(({ to }) => to <= offset + start));
    const below = parts.find(({ from }) => from > offset + start);
    if (start < end || !above || !below || above.contains(below.node)) return found;
    while (old[end] === '\n' && replacement[newStart] === '\n' && replacement[newEnd] === '\n')
      [start, end, newStart, newEnd] = [start + 1, end + 1, newStart + 1, newEnd + 1];
    return { start, end, newStart, newEnd };
  }

  /**
   * Narrows a change to the letters that differ, for a word that is a link, or formatted, in part, where that
   * keeps it so.
   */
  function withinPart(
    field: FieldHandle,
    found: Difference,
    old: string,
    replacement: string,
    offset: number,
  ): Difference {
    const parts = text.modelIn(field)?.parts ?? [];
    const isInOne = ({ start, end }: Difference) =>
      parts.some(({ from, to }) => from <= offset + start && offset + end <= to);
    const words = [old.slice(found.start, found.end), replacement.slice(found.newStart, found.newEnd)];
    if (isInOne(found) || words.some((word) => !word || /\s/.test(word))) return found;
    const letters = differingLetters(found, old, replacement);
    return isInOne(letters) ? letters : found;
  }

  /**
   * Extends a change to where text can be selected. Blank lines have none, so one there goes on to the next
   * line that has some.
   */
  function betweenParts(field: FieldHandle, found: Difference, old: string, offset: number): Difference {
    const model = text.modelIn(field);
    let { start, end, newStart, newEnd } = found;
    const hasPlace = () =>
      !model ||
      (start === end
        ? placeAt(model, field.element, offset + start)
        : rangeBetween(model, offset + start, offset + end));
    while (!hasPlace() && old[end] === '\n') [end, newEnd] = [end + 1, newEnd + 1];
    while (!hasPlace() && old[start - 1] === '\n') [start, newStart] = [start - 1, newStart - 1];
    return { start, end, newStart, newEnd };
  }

  /**
   * Keeps new text out of a link or format beside it. Editors give it that of what stands left of it, or
   * right of it at a line's start. Where those begin or end with the old words, the new ones go in behind its
   * first letter, which goes when they are there, unless they begin with it, too.
   */
  function withinFormat(field: FieldHandle, found: Edit): Edit[] {
    const edit = besideFormat(field, found);
    const { start, end, text: old, replacement } = edit;
    const parts = text.modelIn(field)?.parts ?? [];
    const isFormatted = (part?: TextPart) => Boolean(part?.node.parentElement?.closest(INLINE_FORMATS));
    const part = parts.find(({ from }) => from === start);
    const beside = [part, parts.find(({ to }) => to === start), parts.find(({ from }) => from === end)];
    // A longer text would be on the format that it only begins with.
    const isAtBorder = part && (end <= part.to || !isFormatted(part)) && beside.some(isFormatted);
    if (!old || !replacement || !isAtBorder || edit.markup) return [edit];
    const [first = ''] = old;
    // The first letter keeps a space behind the words in its place.
    const [space = ''] = /[^\S\n]*$/.exec(old.slice(first.length)) ?? [];
    const kept = replacement.trim() && replacement.endsWith(space) ? space.length : 0;
    const fresh = replacement.slice(0, replacement.length - kept);
    const rest = {
      start: start + first.length,
      end: end - kept,
      text: old.slice(first.length, old.length - kept),
    };
    if (fresh.startsWith(first)) return [{ ...rest, replacement: fresh.slice(first.length) }];
    return [
      { ...rest, replacement: fresh },
      { start, end: rest.start, text: first, replacement: '' },
    ];
  }

  /**
   * Takes the next letter into an edit behind a link or format. New words there go in with it, as it has
   * none.
   */
  function besideFormat(field: FieldHandle, edit: Edit): Edit {
    const { start, end, text: old, replacement } = edit;
    const model = text.modelIn(field);
    if (!model || old || !replacement || replacement.includes('\n')) return edit;
    const isFormatted = (part: TextPart) => part.node.parentElement?.closest(INLINE_FORMATS);
    const previous = model.parts.find(({ to }) => to === start);
    const next = model.parts.find(({ from }) => from === end);
    if (!previous) return next && isFormatted(next) ? withCopy(field, edit, model, next) : edit;
    if (!isFormatted(previous)) return edit;
    if (!next) return withCopy(field, edit, model, previous);
    if (isFormatted(next) || lockedAround(next.node, field.element)) return edit;
    // A space at the end would get lost in some editors.
    const [letter = ''] = /^\s*\S?/u.exec(model.text.slice(next.from, next.to)) ?? [];
    return { start, end: end + letter.length, text: letter, replacement: replacement + letter };
  }

  /**
   * Takes a copy of the link or format into an edit, where a line begins or ends and there is no such letter.
   * The link or format is pasted again, as somebody would copy it.
   */
  function withCopy(field: FieldHandle, edit: Edit, model: TextModel, { node, from, to }: TextPart): Edit {
    const words = model.text.slice(from, to);
    let copy: Node = new Text(words);
    let format = node.parentElement;
    for (let around = format; around && around !== field.element; around = around.parentElement) {
      if (!around.closest(INLINE_FORMATS)) break;
      const shell = around.cloneNode() as Element;
      shell.append(copy);
      [copy, format] = [shell, around];
    }
    // The rest of it would be parted from these words.
    if (model.parts.some((other) => other.node !== node && format?.contains(other.node))) return edit;
    const isBehind = edit.start === to;
    const place = document.createElement('div');
    place.append(...(isBehind ? [copy, edit.replacement] : [edit.replacement, copy]));
    const replacement = isBehind ? words + edit.replacement : edit.replacement + words;
    return { start: from, end: to, text: words, replacement, markup: place.innerHTML };
  }

  /**
   * Joins the two differences that lie closest. What stands between is written anew, too, and loses its
   * formats: as little as possible, better no link or format, and no line's end.
   */
  function joinNearest(field: FieldHandle, found: Difference[], old: string, offset: number): void {
    const formatted = (text.modelIn(field)?.parts ?? []).filter(({ node }) =>
      node.parentElement?.closest(INLINE_FORMATS),
    );
    const gaps = found.slice(1).map(({ start, end }, index) => {
      const last = found[index];
      const between = old.slice(last?.end, start);
      const [from, to] = [offset + (last?.start ?? 0), offset + end];
      const isFormatted = formatted.some((part) => part.from < to && part.to > from);
      return between.length + old.length * (Number(isFormatted) + 2 * Number(between.includes('\n')));
    });
    const nearest = gaps.indexOf(Math.min(...gaps));
    const [one, next] = found.slice(nearest, nearest + 2) as [Difference, Difference];
    found.splice(nearest, 2, { ...next, start: one.start, newStart: one.newStart });
  }

  /**
   * Takes a lone space into an edit. Browsers drop one that is left alone between a line's start and a link
   * or bold word: it is written, too.
   */
  function withLoneSpaces(field: FieldHandle, edit: Edit): Edit {
    const model = text.modelIn(field);
    const part = model?.parts.find(({ from, to }) => from <= edit.start && edit.end <= to);
    if (!model || !part || !edit.text || !edit.replacement) return edit;
    const { from, to } = part;
    const [before, after] = [model.text.slice(from, edit.start), model.text.slice(edit.end, to)];
    const isAtLineStart = from === 0 || model.text[from - 1] === '\n';
    if (!isAtLineStart || (before + after).trim()) return edit;
    return {
      start: from,
      end: to,
      text: before + edit.text + after,
      replacement: before + edit.replacement + after,
    };
  }

  return { isClose, planFor, otherPlanFor, editsFor };
}
