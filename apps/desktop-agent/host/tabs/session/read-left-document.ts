// What a page told of itself, or the disk has kept of it, member by member: either may hold anything.
import { type EveryMember, listOf, membersOf, textOf, type Unread } from '#shared/checks.ts';
import type { SessionStorage } from '#shell/types/index.ts';
import type { FieldSurroundings } from './page/field-finder.in-page.ts';
import type { LeftDocument, LeftField, LeftStart } from './page/left-document.ts';
import type { TextChange } from './page/text-comparison.in-page.ts';

/**
 * An item counts by position: the first two entries of its list become the pair, and further ones
 * are dropped. An item that is no pair still takes its place in the list.
 */
export function storageFrom(value: unknown): SessionStorage {
  const { origin, items } = membersOf(value as Unread<SessionStorage>);
  return {
    origin: textOf(origin),
    items: listOf(items).map((item) => [textOf(listOf(item)[0]), textOf(listOf(item)[1])]),
  } satisfies EveryMember<SessionStorage>;
}

/**
 * A flag is true only when the input holds exactly true, so 1 or "true" reads as false. Optional
 * members stay undefined when they are absent, which keeps "not told" apart from an empty list or
 * text.
 */
export function leftDocumentFrom(value: unknown): LeftDocument {
  const { fields, scrolled, parts } = membersOf(value as Unread<LeftDocument>);
  return {
    fields: listOf(fields).map((field) => {
      const {
        kind,
        place,
        around,
        title,
        names,
        value,
        markup,
        later,
        long,
        sent,
        quiet,
        saved,
        scripted,
        replaced,
        awaited,
        inUse,
      } = membersOf(field);
      // The start is read twice by the same function: once from the field itself, whose before and
      // changes lie beside its other members, and once from the nested later.
      return {
        kind: textOf(kind),
        place: Number(place),
        around: around === undefined ? undefined : surroundingsFrom(around),
        title: title === undefined ? undefined : listOf(title).map(textOf),
        names: names === undefined ? undefined : listOf(names).map(textOf),
        value: textOf(value),
        markup: textOf(markup) || undefined,
        ...startFrom(field),
        later: later === undefined ? undefined : startFrom(later),
        long: long === true,
        sent: sent === true,
        quiet: quiet === true,
        saved: saved === true,
        scripted: scripted === true,
        replaced: replaced === true,
        awaited: awaited === true,
        inUse: inUse === true,
      } satisfies EveryMember<LeftField>;
    }),
    scrolled: placeFrom(scrolled),
    parts: listOf(parts).map((part) => ({ selector: textOf(membersOf(part).selector), ...placeFrom(part) })),
  };
}

/**
 * What is no number counts as 0 here, so that a damaged entry can't bring NaN into sums or
 * comparisons.
 */
function surroundingsFrom(value: unknown): FieldSurroundings {
  const { words, place, alone } = membersOf(value as Unread<FieldSurroundings>);
  return {
    words: listOf(words).map((part) => {
      const { up, words } = membersOf(part);
      return { up: Number(up) || 0, words: listOf(words).map(textOf) };
    }),
    place: Number(place) || 0,
    alone: alone === true,
  } satisfies EveryMember<FieldSurroundings>;
}

/**
 * Whatever words the input holds is dropped: the member is named only to be set to undefined.
 */
function startFrom(value: unknown): EveryMember<LeftStart> {
  const { before, changes } = membersOf(value as Unread<LeftStart>);
  return {
    before: before === undefined ? undefined : textOf(before),
    changes: changes === undefined ? undefined : listOf(changes).map(changeFrom),
    words: undefined,
  };
}

/**
 * Number turns "12" into 12 and "x" into NaN, which then becomes 0. Whether start and end fit a
 * text isn't checked here.
 */
function changeFrom(value: unknown): TextChange {
  const { start, end, text } = membersOf(value as Unread<TextChange>);
  return { start: Number(start) || 0, end: Number(end) || 0, text: textOf(text) };
}

/**
 * Takes a whole part as well as a bare place, since it reads nothing but x and y.
 */
function placeFrom(value: unknown): LeftDocument['scrolled'] {
  const { x, y } = membersOf(value);
  return { x: Number(x) || 0, y: Number(y) || 0 };
}
