// What an action depends on: its control with the row, form or dialog around it, the fields, and the document. All
// else on a page may change meanwhile, as clocks, advertisements and carousels do.

import type { BrowserProposal } from '#shared/ai/facts/browser-decision.ts';
import { referencesOf, type ToolArguments } from '#shared/browser/tool-arguments.ts';
import {
  focusedReference,
  frameOf,
  indentationOf,
  isFieldRole,
  parseSnapshotLine,
  withoutMarks,
} from '../session/snapshot-text.ts';
import type { FormReading, LeftField, MenuPlace } from '../session/surroundings.in-page.ts';
import { fieldsAfter } from '../targets/action-batch.ts';
import { type FieldState, holdsText } from '../targets/field-state.ts';
import { hasPrice, itemBeside, MESSAGES, openBeneath, pricesBeside, shapeOf } from './around-control.ts';
import { clocksIn, isSameButForClocks, withoutClocks } from './clocks.ts';
import { withoutSaveNotes } from './save-notes.ts';

/** The parts of an observation that are compared. */
export interface SeenPage {
  readonly url: string;
  readonly document: number;
  readonly place?: string;
  readonly at: number;
  readonly snapshot: string;
  readonly fieldState: FieldState;
  readonly forms: readonly FormReading[];
  readonly menus?: readonly MenuPlace[];
  readonly left?: readonly LeftField[];
  /** What the look before it saw, which tells a running clock from a time that stands there. */
  readonly earlier?: Pick<SeenPage, 'snapshot' | 'forms' | 'at'>;
}

export type Change =
  'address' | 'fields' | 'heading' | 'focus' | 'control' | 'surroundings' | 'form' | 'price' | 'sent';

interface PlannedAction {
  readonly tool: BrowserProposal['tool'];
  readonly args: ToolArguments;
  /** One that changes nothing needs less to stay. */
  readonly effect: string;
}

type Same = (one: string, other: string) => boolean;

/** The elements that a page has made anew, by the references of those that they replace. */
export type Replacements = ReadonlyMap<string, string>;

/** What has changed of the things that the action depends on, or null. */
export function changeBeneath(action: PlannedAction, before: SeenPage, now: SeenPage): Change | null {
  if (before.document !== now.document || !isSameAddress(before, now)) return 'address';
  // A time that somebody has agreed to may change by just as much as a clock would.
  const isSame = sameBetween(before, now, action.effect === 'commit' ? before.earlier : undefined);
  const used = [...referencesOf(action.args), focusedReference(before.snapshot)];
  const replacements = findReplacements(before, now, isSame, used);
  const sameFields = new Map([...findFieldsAgain(before, now), ...replacements]);
  if (!fieldsHold(before.fieldState, now.fieldState, sameFields)) return 'fields';
  return changeAround(action, before, now, isSame, replacements);
}

/** Editors that save by themselves give a new text an address of its own then. Whoever goes elsewhere could come back. */
function isSameAddress(before: SeenPage, now: SeenPage): boolean {
  const isWriting = before.fieldState.some((field) => holdsText(field) && field.value.trim());
  return before.url === now.url || (isWriting && Boolean(before.place) && before.place === now.place);
}

export function sameBetween(before: SeenPage, now: SeenPage, earlier?: SeenPage['earlier']): Same {
  const [quiet, calm] = [withoutPassed(before, now), withoutCounters(before)];
  const looks = {
    before: before.at,
    now: now.at,
    standing: earlier && clocksOn(earlier),
    settled: now.earlier && now.earlier.at > before.at ? clocksOn(now.earlier) : undefined,
  };
  const told = (text: string) => withoutSaveNotes(calm(quiet(text)));
  return (one, other) => isSameButForClocks(told(one), told(other), looks);
}

export const clocksOn = ({ snapshot, forms }: Pick<SeenPage, 'snapshot' | 'forms'>): ReadonlySet<string> =>
  clocksIn([snapshot, ...forms.map(({ text }) => text ?? '')]);

/**
 * Leaves out what a page said of an earlier step, such as "Sent", and has taken away since. What it says instead may be about
 * this one, and so may a price.
 */
function withoutPassed(before: SeenPage, now: SeenPage): (text: string) => string {
  const [old, left] = [messagesIn(before.snapshot), messagesIn(now.snapshot)];
  const passed = old.difference(left);
  if (passed.size === 0 || !left.isSubsetOf(old)) return (text) => text;
  const isLeft = (line: string) => {
    const { role = '', text } = parseSnapshotLine(line) ?? { text: line.trim() };
    return text ? !passed.has(text) : role !== '' && !MESSAGES.has(role);
  };
  return (text) => text.split('\n').filter(isLeft).join('\n');
}

function messagesIn(snapshot: string): Set<string> {
  const messages = new Set<string>();
  let around = Number.POSITIVE_INFINITY;
  for (const { told, depth, role = '' } of readLines(snapshot)) {
    if (depth <= around) around = MESSAGES.has(role) ? depth : Number.POSITIVE_INFINITY;
    const text = around < Number.POSITIVE_INFINITY && parseSnapshotLine(told)?.text;
    if (text && !hasPrice(text)) messages.add(text);
  }
  return messages;
}

/**
 * Leaves out the numbers that went on changing before, as of how many people look at a page. A price is none of them, nor
 * a number without words, which could be any.
 */
function withoutCounters(before: SeenPage): (text: string) => string {
  const linesOf = ({ snapshot, forms }: Pick<SeenPage, 'snapshot' | 'forms'>) => [
    ...readLines(snapshot).map(({ told }) => told),
    ...forms.flatMap(({ text }) => text?.split('\n') ?? []),
  ];
  const known = new Set(before.earlier ? linesOf(before.earlier) : []);
  const shapes = new Set([...known].map(shapeOf));
  const isCounter = (line: string) =>
    !known.has(line) &&
    shapes.has(shapeOf(line)) &&
    !hasPrice(line) &&
    /\p{L}{3}/u.test(line.replace(/^- \w+/, ''));
  const counters = new Set(linesOf(before).filter(isCounter).map(shapeOf));
  return (text) =>
    counters.size === 0
      ? text
      : text
          .split('\n')
          .map((line) => (counters.has(shapeOf(line)) ? shapeOf(line) : line))
          .join('\n');
}

/** Whether an action has left just its own edits behind, so that those planned with it may follow without a look. */
export function leavesBatchAsPlanned(
  done: Omit<PlannedAction, 'effect'> & { readonly effect: string },
  queue: readonly {
    readonly tool: PlannedAction['tool'];
    readonly effect: string;
    readonly arguments: string;
  }[],
  before: SeenPage,
  now: SeenPage,
): boolean {
  if (before.url !== now.url || before.document !== now.document) return false;
  const isSame = sameBetween(before, now);
  const expected = fieldsAfter(done, done.args, before.fieldState, now.fieldState);
  if (!expected || !fieldsHold(expected, now.fieldState)) return false;
  // The page asks or offers something.
  const answers = ({ snapshot }: SeenPage) => snapshot.match(ANSWER)?.length ?? 0;
  if (answers(now) > answers(before)) return false;
  // That the edited fields hold the new values is what was expected.
  const edited = new Set(referencesOf(done.args));
  const [old, current] = [before, now].map((page) => ({
    ...page,
    snapshot: withoutHeld(page.snapshot, edited),
  }));
  return queue.every(({ arguments: text, ...action }) => {
    const change = changeAround({ ...action, args: JSON.parse(text) }, old!, current!, isSame);
    // What a form sends beside its fields follows from them.
    return (
      change === null || change === 'sent' || (change === 'focus' && action.tool === 'browser_press_key')
    );
  });
}

/** A snapshot without what some of its fields hold. */
function withoutHeld(snapshot: string, fields: ReadonlySet<string>): string {
  let field = Number.POSITIVE_INFINITY;
  return snapshot
    .split('\n')
    .flatMap((line) => {
      const depth = indentationOf(line);
      if (depth > field) return [];
      const { reference } = parseSnapshotLine(line) ?? {};
      const isField = reference && fields.has(reference);
      field = isField ? depth : Number.POSITIVE_INFINITY;
      return isField ? line.replace(/ \[checked(?:=mixed)?\]/, '').replace(/(\[ref=\w+\]).*/, '$1') : line;
    })
    .join('\n');
}

const ANSWER = /^\s*- (?:listbox|option|menu|dialog|alertdialog|alert)\b/gm;

function changeAround(
  { tool, args, effect }: PlannedAction,
  before: SeenPage,
  now: SeenPage,
  isSame: Same,
  replacements: Replacements = new Map(),
): Change | null {
  const [old, current] = [createOutline(before.snapshot), createOutline(now.snapshot)];
  const commits = effect === 'commit';
  // A button above a list may act on whatever is open beneath.
  if ((commits || effect === 'prepare') && !isSame(old.title, current.title)) return 'heading';
  const nowCalled = (reference: string | null) => (reference && replacements.get(reference)) ?? reference;
  if (tool === 'browser_press_key' && nowCalled(old.focus) !== current.focus) return 'focus';
  const references = tool === 'browser_press_key' ? [old.focus] : referencesOf(args);
  for (const reference of references) {
    if (!reference) continue;
    const again = nowCalled(reference)!;
    const [was, is] = [old.find(reference), current.find(again)];
    if (!was || !is || !isSame(was.control, is.control)) return 'control';
    // A menu doesn't say what it was opened on, and the same one may now be open on something else.
    if (commits && was.menu !== null && (again !== reference || hasMoved(was.menu, before, now)))
      return 'control';
    if (!isSame(was.surroundings, is.surroundings)) return 'surroundings';
    const isAboutOpen = commits || effect === 'prepare';
    if (isAboutOpen && !isSame(openBeneath(before.snapshot, reference), openBeneath(now.snapshot, again)))
      return 'heading';
    const form = formOf(before.forms, reference);
    const sameForm = formOf(now.forms, again);
    if (
      (form?.text == null) !== (sameForm?.text == null) ||
      !isSame(form?.text ?? '', sameForm?.text ?? '')
    ) {
      return 'form';
    }
    if (commits && pricesBeside(before.snapshot, reference) !== pricesBeside(now.snapshot, again))
      return 'price';
    if (commits && (form?.unseen !== sameForm?.unseen || (!form && !keepsLeft(before, now)))) return 'sent';
  }
  return null;
}

/** Whether the hidden fields are as they were. Without a form around it, a button may send any. */
function keepsLeft({ left = [] }: SeenPage, now: SeenPage): boolean {
  const values = new Map(now.left?.map(({ reference, value }) => [reference, value]));
  return left.every(({ reference, value }) => (values.get(reference) ?? value) === value);
}

/**
 * Whether a menu stands elsewhere. A page that keeps it moves it to the next thing on which it is opened.
 * Scrolling changes one of the places only.
 */
function hasMoved(menu: string, before: SeenPage, now: SeenPage): boolean {
  const placesOf = ({ menus = [] }: SeenPage) => menus.find(({ reference }) => reference === menu)?.at ?? [];
  const after = placesOf(now);
  const stays = placesOf(before).some(([x, y], index) => {
    const [nextX = Number.NaN, nextY = Number.NaN] = after[index] ?? [];
    return Math.abs(x - nextX) < SAME_PLACE_PX && Math.abs(y - nextY) < SAME_PLACE_PX;
  });
  return after.length > 0 && !stays;
}

/** How far a menu may move and still be at its place. Less than a line, as menus settle when they open. */
const SAME_PLACE_PX = 10;

const formOf = (forms: readonly FormReading[], reference: string) =>
  forms.find(({ references }) => references.includes(reference));

/** Whether the fields are still as they were. One that has been added elsewhere doesn't matter. */
export function fieldsHold(
  before: FieldState,
  now: FieldState,
  replacements: Replacements = new Map(),
): boolean {
  const current = new Map(now.map((field) => [field.target, field]));
  return before.every((field) => {
    const same = current.get(field.target) ?? current.get(replacements.get(field.target) ?? '');
    const state = ({ value, chosen, checked, selected }: typeof field) =>
      JSON.stringify([value, chosen, checked, selected]);
    return same !== undefined && state(field) === state(same);
  });
}

/**
 * Finds again what a page has made anew, as scripts do that write a form from its values whenever something has
 * happened. Nothing but its text tells what it is, so all that was made anew at one place must say the same. Of a list
 * whose things come and go, it is enough that the one does in which something is `used`: nobody was shown the others.
 */
export function findReplacements(
  before: SeenPage,
  now: SeenPage,
  isSame: Same = sameBetween(before, now),
  used: readonly (string | null)[] = [],
): Replacements {
  const [old, current] = [before, now].map(({ snapshot }) => readLines(snapshot));
  const [known, kept] = [old!, current!].map((lines) => new Set(lines.map(({ reference }) => reference)));
  const found = new Map<string, string>();
  if (known!.isSubsetOf(kept!)) return found;
  const made = madeAnew(current!, known!);
  for (const [place, lines] of madeAnew(old!, kept!)) {
    const same = made.get(place) ?? [];
    const pairs = isSame(tell(lines), tell(same)) ? [[lines, same] as const] : findItems(lines, same, isSame);
    for (const [was, is] of pairs) {
      const own = was !== lines && was.find(({ reference }) => reference && used.includes(reference));
      // What stands beside the button of a form belongs to it, also where the form is written as a list.
      if (own && !itemBeside(before.snapshot, own.reference!)) continue;
      was.forEach(({ reference }, index) => {
        const again = is[index]?.reference;
        if (reference && again && frameOf(reference) === frameOf(again)) found.set(reference, again);
      });
    }
  }
  return found;
}

type Part = readonly Line[];

/** The things of a list that are still there. Each is the only one that says the same, but for its clocks. */
function findItems(old: Part, current: Part, isSame: Same): readonly (readonly [was: Part, is: Part])[] {
  const [before, now] = [itemsIn(old), itemsIn(current)];
  return [(text: string) => text, withoutClocks].flatMap((wordsOf) => {
    const [known, made] = [before, now].map((items) => Map.groupBy(items, (item) => wordsOf(tell(item))));
    return [...known!].flatMap(([words, items]) => {
      const [was, is, another] = [...items, ...(made!.get(words) ?? [])];
      const isOne = items.length === 1 && was && is && !another;
      return isOne && isSame(tell(was), tell(is)) ? [[was, is] as const] : [];
    });
  });
}

/** The things of a list in which something can be pressed, each with what stands above them, such as their day. */
function itemsIn(lines: Part): readonly Part[] {
  const items: Part[] = [];
  let head: Part = [];
  for (let at = 0; at < lines.length; ) {
    const { depth, role = '', told } = lines[at]!;
    // A dialog or menu is about one thing as a whole.
    const isPopup = /dialog$|^menu$/.test(role);
    const isWhole = isPopup || ENCLOSING.has(role);
    const start = at++;
    while (isWhole && at < lines.length && lines[at]!.depth > depth) at++;
    const part = lines.slice(start, at);
    if (isPopup) continue;
    if (isWhole && part.some(({ text }) => PRESSABLE.test(text))) items.push([...head, ...part]);
    else if (isWhole || / "|: /.test(told)) head = part;
  }
  return items;
}

const PRESSABLE = /^\s*- (?:button|link|checkbox|switch|\/unnamed)\b|\[cursor=pointer\]/;

/** What only one of two snapshots has, by the nearest element around it that both have. */
function madeAnew(
  lines: readonly Line[],
  common: ReadonlySet<string | null | undefined>,
): Map<string, Line[]> {
  const places = new Map<string, Line[]>();
  const above: { readonly depth: number; readonly place: string }[] = [];
  for (const line of lines) {
    while (above.length > 0 && above.at(-1)!.depth >= line.depth) above.pop();
    const place = above.at(-1)?.place ?? '';
    const isCommon = line.reference && common.has(line.reference);
    if (!isCommon) places.set(place, [...(places.get(place) ?? []), line]);
    above.push({ depth: line.depth, place: isCommon ? line.reference! : place });
  }
  return places;
}

/**
 * Finds the same fields in another look at the page. Those on which an action doesn't work need only hold the
 * same: they are found by their role, name and order.
 */
function findFieldsAgain(before: SeenPage, now: SeenPage): Replacements {
  const [old, current] = [before, now].map(({ snapshot }) => readLines(snapshot));
  const fieldsOnlyIn = (lines: readonly Line[], others: readonly Line[]) => {
    const known = new Set(others.map(({ reference }) => reference));
    return Map.groupBy(
      lines.filter(({ role, reference }) => reference && isFieldRole(role!) && !known.has(reference)),
      ({ role, name, reference }) => JSON.stringify([frameOf(reference!), role, name]),
    );
  };
  const made = fieldsOnlyIn(current!, old!);
  const pairs = [...fieldsOnlyIn(old!, current!)].flatMap(([called, fields]) => {
    const same = made.get(called) ?? [];
    return same.length === fields.length
      ? fields.map(({ reference }, index) => [reference!, same[index]!.reference!] as const)
      : [];
  });
  return new Map(pairs);
}

/** What holds one thing of a list, or asks one question. */
const ENCLOSING = new Set(['listitem', 'row', 'article', 'option', 'treeitem', 'dialog', 'alertdialog']);
/**
 * The longest part that counts as enclosing something. A list item that holds a whole page encloses nothing.
 */
const LONGEST_ENCLOSURE = 6000;
type Line = ReturnType<typeof readLines>[number];

function readLines(snapshot: string) {
  return snapshot.split('\n').map((text) => {
    const { role, reference, name } = parseSnapshotLine(text) ?? {};
    const told = withoutMarks(text.trim());
    return { text, told, depth: indentationOf(text), role, reference, name };
  });
}

const tell = (lines: readonly Line[]) => lines.map(({ told }) => told).join('\n');

function createOutline(snapshot: string) {
  const lines = readLines(snapshot);

  function partAt(start: number): string {
    const depth = lines[start]!.depth;
    const end = lines.findIndex((line, index) => index > start && line.depth <= depth);
    return tell(lines.slice(start, end < 0 ? lines.length : end));
  }

  function find(reference: string) {
    const own = lines.findIndex((line) => line.reference === reference);
    if (own < 0) return null;
    const above: number[] = [];
    for (let index = own; index >= 0; index--) {
      if (index === own || lines[index]!.depth < lines[above.at(-1)!]!.depth) above.push(index);
    }
    const part = partAt(own);
    const enclosing = above.find((index) => ENCLOSING.has(lines[index]!.role ?? ''));
    const surroundings = enclosing === undefined ? '' : partAt(enclosing);
    return {
      control: part.length > LONGEST_ENCLOSURE ? lines[own]!.told : part,
      surroundings: surroundings.length > LONGEST_ENCLOSURE ? '' : surroundings,
      menu: above.map((index) => lines[index]!).find(({ role }) => role === 'menu')?.reference ?? null,
    };
  }

  const titles = lines.filter(({ told }) => /^- heading\b.*\[level=1\]/.test(told));
  return {
    find,
    title: tell(titles),
    focus: focusedReference(snapshot),
  };
}
