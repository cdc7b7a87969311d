// What an action depends on: its control with the row, form or dialog around it, the fields, and the document. All
// else on a page may change meanwhile, as clocks, advertisements and carousels do.

import { indentationOf, parseSnapshotLine } from '../session/snapshot-text.ts';
import type { FormReading } from '../session/surroundings.in-page.ts';
import { referencesOf, type ToolArguments } from '../session/tool-arguments.ts';
import { fieldsAfter } from '../targets/action-batch.ts';
import type { FieldState } from '../targets/field-state.ts';

/** The parts of an observation that are compared. */
export interface SeenPage {
  readonly url: string;
  readonly document: number;
  readonly at: number;
  readonly snapshot: string;
  readonly fieldState: FieldState;
  readonly forms: readonly FormReading[];
  /** What the look before it saw, which tells a running clock from a time that stands there. */
  readonly earlier?: Pick<SeenPage, 'snapshot' | 'forms'>;
}

export type Change =
  'address' | 'fields' | 'heading' | 'focus' | 'control' | 'surroundings' | 'form' | 'price' | 'sent';

interface PlannedAction {
  readonly tool: string;
  readonly args: ToolArguments;
  /** One that changes nothing needs less to stay. */
  readonly effect: string;
}

type Same = (one: string, other: string) => boolean;

/** What has changed of the things that the action depends on, or null. */
export function changeBeneath(action: PlannedAction, before: SeenPage, now: SeenPage): Change | null {
  if (before.url !== now.url || before.document !== now.document) return 'address';
  const seconds = (now.at - before.at) / 1000;
  // A time that somebody has agreed to may change by just as much as a clock would.
  const standing = action.effect === 'commit' ? clocksOf(before.earlier) : undefined;
  const isSame: Same = (one, other) => isSameButForClocks(one, other, seconds, standing);
  if (!fieldsHold(before.fieldState, now.fieldState)) return 'fields';
  return changeAround(action, before, now, isSame);
}

/** Whether an action has left just its own edits behind, so that those planned with it may follow without a look. */
export function leavesBatchAsPlanned(
  done: Omit<PlannedAction, 'effect'> & { readonly effect: string },
  queue: readonly { readonly tool: string; readonly effect: string; readonly arguments: string }[],
  before: SeenPage,
  now: SeenPage,
): boolean {
  if (before.url !== now.url || before.document !== now.document) return false;
  const isSame: Same = (one, other) => isSameButForClocks(one, other, (now.at - before.at) / 1000);
  const expected = fieldsAfter(done, done.args, before.fieldState, now.fieldState);
  if (!expected || !fieldsHold(expected, now.fieldState)) return false;
  // The page asks or offers something.
  const answers = ({ snapshot }: SeenPage) => snapshot.match(ANSWER)?.length ?? 0;
  if (answers(now) > answers(before)) return false;
  return queue.every(({ arguments: text, ...action }) => {
    const change = changeAround({ ...action, args: JSON.parse(text) }, before, now, isSame);
    // What a form sends beside its fields follows from them.
    return (
      change === null || change === 'sent' || (change === 'focus' && action.tool === 'browser_press_key')
    );
  });
}

const ANSWER = /^\s*- (?:listbox|option|menu|dialog|alertdialog|alert)\b/gm;

function changeAround(
  { tool, args, effect }: PlannedAction,
  before: SeenPage,
  now: SeenPage,
  isSame: Same,
): Change | null {
  const [old, current] = [createOutline(before.snapshot), createOutline(now.snapshot)];
  const commits = effect === 'commit';
  // A button above a list may act on whatever is open beneath.
  if ((commits || effect === 'prepare') && !isSame(old.title, current.title)) return 'heading';
  if (tool === 'browser_press_key' && old.focus !== current.focus) return 'focus';
  const references = tool === 'browser_press_key' ? [old.focus] : referencesOf(args);
  for (const reference of references) {
    if (!reference) continue;
    const [was, is] = [old.find(reference), current.find(reference)];
    if (!was || !is || !isSame(was.control, is.control)) return 'control';
    if (!isSame(was.surroundings, is.surroundings)) return 'surroundings';
    const form = formOf(before.forms, reference);
    const sameForm = formOf(now.forms, reference);
    if (
      (form?.text == null) !== (sameForm?.text == null) ||
      !isSame(form?.text ?? '', sameForm?.text ?? '')
    ) {
      return 'form';
    }
    if (commits && form?.text == null && was.prices !== is.prices) return 'price';
    if (commits && form?.unseen !== sameForm?.unseen) return 'sent';
  }
  return null;
}

const formOf = (forms: readonly FormReading[], reference: string) =>
  forms.find(({ references }) => references.includes(reference));

/** A field that has been added elsewhere doesn't matter. */
function fieldsHold(before: FieldState, now: FieldState): boolean {
  const current = new Map(now.map((field) => [field.target, field]));
  return before.every((field) => {
    const same = current.get(field.target);
    const state = ({ value, checked, selected }: typeof field) => JSON.stringify([value, checked, selected]);
    return same !== undefined && state(field) === state(same);
  });
}

/** What holds one thing of a list, or asks one question. */
const ENCLOSING = new Set(['listitem', 'row', 'article', 'option', 'treeitem', 'dialog', 'alertdialog']);
/** A list item that holds a whole page encloses nothing. */
const LONGEST_ENCLOSURE = 6000;
const PRICE =
  /\p{Sc}\s?\d[\d.,]*|\d[\d.,]*\s?(?:\p{Sc}|EUR|USD|GBP|CHF|JPY|SEK|NOK|DKK|PLN|CZK|kr|zł|Kč|Ft)/gu;

function createOutline(snapshot: string) {
  const lines = snapshot.split('\n').map((text) => {
    const node = parseSnapshotLine(text);
    // Neither the focus nor a renumbered neighbour changes what a control does.
    const told = text.trim().replace(/ \[(?:ref=\w+|active|focused|cursor=\w+)\]/g, '');
    return { text, told, depth: indentationOf(text), role: node?.role, reference: node?.reference };
  });

  function partAt(start: number): string {
    const depth = lines[start]!.depth;
    const end = lines.findIndex((line, index) => index > start && line.depth <= depth);
    return lines
      .slice(start, end < 0 ? lines.length : end)
      .map(({ told }) => told)
      .join('\n');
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
      /** The nearest ones. In a list each item has its own. */
      get prices() {
        for (const index of enclosing === undefined ? above : []) {
          const prices = partAt(index).match(PRICE);
          if (prices) return prices.join(' ');
        }
        return '';
      },
    };
  }

  const titles = lines.filter(({ told }) => /^- heading\b.*\[level=1\]/.test(told));
  const focused = lines.findLast(({ text, depth }) => depth > 0 && / \[active\]/.test(text));
  return {
    find,
    title: titles.map(({ told }) => told).join('\n'),
    focus: focused?.reference ?? null,
  };
}

const CLOCK =
  /\d+(?:\s*:\s*\d\d){1,2}|\d+(?=\s*(?:s|secs?|seconds?|sek|sekunden?|segundos?|secondes?|secondi)\b)/giu;

function clocksOf({ snapshot, forms }: NonNullable<SeenPage['earlier']> = { snapshot: '', forms: [] }) {
  return new Set(
    [snapshot, ...forms.map(({ text }) => text ?? '')].flatMap((text) => text.match(CLOCK) ?? []),
  );
}

/**
 * Whether the texts differ at most in times that have moved just as far as the time that has passed. Those that are
 * known to have stood still before may not move.
 */
export function isSameButForClocks(
  one: string,
  other: string,
  seconds: number,
  standing: ReadonlySet<string> = new Set(),
): boolean {
  if (one === other) return true;
  if (one.replace(CLOCK, '') !== other.replace(CLOCK, '')) return false;
  const [before = [], now = []] = [one, other].map((text) => text.match(CLOCK) ?? []);
  const slack = 2 + seconds / 10;
  return before.every((clock, index) => {
    const moved = Math.abs(countOf(clock) - countOf(now[index] ?? ''));
    if (moved === 0) return true;
    // Hours and minutes look like minutes and seconds.
    const isRunning = Math.abs(moved - seconds) <= slack || Math.abs(moved - seconds / 60) <= 1;
    return isRunning && !standing.has(clock);
  });
}

/** In its smallest unit. */
const countOf = (clock: string): number => clock.split(':').reduce((sum, part) => sum * 60 + Number(part), 0);
