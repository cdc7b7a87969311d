// What the person writes on the page while a task works there stays theirs.
import type { Page } from 'playwright-core';
import { isByAutomation } from '#shared/browser/automation-input.ts';
import { saysYes } from '#shared/browser/tool-arguments.ts';
import { withHelper } from '#shared/browser/with-helper.ts';
import { oneLine } from '#shared/text/one-line.ts';
import { isFilledIn } from '../native/filled-in.ts';
import { inFrames } from '../safety/bounded-read.ts';
import { findNode, focusedReference } from '../session/snapshot-text.ts';
import { deedsSince, lastWriting, noteWriting } from '../targets/field-state.in-page.ts';
import { type FieldState, type FieldStateEntry, holdsText } from '../targets/field-state.ts';
import { keepPlace, returnPlace } from '../targets/own-place.in-page.ts';
import { dialogWords } from './around-control.ts';
import type { ActionArguments } from './execute.ts';
import type { Observation, RunState } from './run-state.ts';

/** What is done on a page for one task, which may take several runs. */
export interface PageWork {
  readonly began: number;
  /** When the person last said something new about it, and what. */
  readonly asked: number;
  readonly words: string;
  /** Whether that only added to what they had asked before. */
  readonly isAddition: boolean;
  /** When the task itself wrote on the page. */
  readonly ownInputs: OwnInput[];
  /** What the person last wrote in a field, as it was called first: the task may have added something there since. */
  readonly theirInputs: Map<string, TheirInput>;
}

interface TheirInput extends Pick<FieldStateEntry, 'addition'> {
  readonly at: number;
  /** What stood there without it. */
  readonly before?: string;
}

const works = new WeakMap<Page, PageWork>();

/**
 * Lets a task go on with the person's words. Without any it goes on as it was. The person may have gone on
 * writing since they asked for it.
 */
export function workOn(
  page: Page,
  words: string | null,
  addsToTask: boolean,
  asked: number = Date.now(),
): PageWork {
  const earlier = works.get(page);
  if (earlier && (words === null || words === earlier.words)) return earlier;
  const kept = earlier ?? { began: asked, ownInputs: [], theirInputs: new Map() };
  const work = { ...kept, asked, words: words ?? '', isAddition: addsToTask };
  works.set(page, work);
  return work;
}

/** Whether a page stands where the work on these words has come to. */
export const isWorkedOn = (page: Page, words: string | undefined): boolean =>
  words !== undefined && works.get(page)?.words === words;

/** The times at which an agent's task had its hands on a page. */
export const taskInputsOn = (page: Page): readonly OwnInput[] => works.get(page)?.ownInputs ?? [];

/** Has a task go on in a page that it has opened. */
export const takeWorkTo = (page: Page, work: PageWork): unknown => works.set(page, work);

/** Begins to note when somebody writes in a field, and gives what ends it. */
export async function watchWriting(page: Page): Promise<() => Promise<void>> {
  const forNewDocuments = await page.addInitScript(noteWriting).catch(() => null);
  await watchOpenDocuments(page);
  return async () => {
    // The page may be gone.
    await Promise.resolve(forNewDocuments?.[Symbol.asyncDispose]()).catch(() => {});
  };
}

/** Notes when somebody writes in what the page shows now, for as long as it does. */
export async function watchOpenDocuments(page: Page): Promise<void> {
  await inFrames(page, (frame) => frame.evaluate(noteWriting));
}

/** How long the caret's place is kept. Whoever looks away for longer sees where it is when they come back. */
const PLACE_LIMIT_MS = 60_000;

interface Hands {
  /** The next work needs the caret where this one leaves it, such as for a list that would close. */
  readonly goesOn?: boolean;
  /** A page that asks something answers nothing itself. */
  readonly isAsking?: () => boolean;
}

/** Does what takes the caret, and lets the person go on where they were writing. */
export async function keepingPlace<Result>(
  page: Page,
  work: () => Promise<Result>,
  { goesOn = false, isAsking = () => false }: Hands = {},
): Promise<Result> {
  if (!isAsking()) await inFrames(page, (frame) => frame.evaluate(withHelper(isByAutomation, keepPlace)));
  try {
    return await work();
  } finally {
    // Not waited for: where the work has led to another page, that would answer only once it is there.
    if (!goesOn && !isAsking()) void inFrames(page, (frame) => frame.evaluate(returnPlace, PLACE_LIMIT_MS));
  }
}

/** Whether the person has written in a page since then, or it doesn't say. */
export async function hasWrittenSince(page: Page, since: number): Promise<boolean> {
  const times = await inFrames(page, (frame) => frame.evaluate(lastWriting));
  return times.some((time) => time == null || time >= since);
}

/** The same of the person alone, as the last look has found it. */
export const hasTheirWordsSince = ({ theirInputs }: PageWork, since: number): boolean =>
  [...theirInputs.values()].some(({ at }) => at >= since);

/** What the person has done in each frame of a page since then, beside the task. */
export async function deedsOfPerson({ page, work }: Pick<RunState, 'page' | 'work'>, since: number) {
  const span = { since, ownInputs: work.ownInputs.map(({ from, to }) => ({ from, to })) };
  const frames = await inFrames(page, (frame) => frame.evaluate(deedsSince, span));
  return frames.map((deeds) => deeds ?? []);
}

/** The pages that still have the document in which an automation has worked, and since when it no longer does. */
const left = new WeakMap<Page, number>();

export async function leaveDocument(page: Page): Promise<void> {
  if (page.isClosed()) return;
  if (!left.has(page)) page.once('domcontentloaded', () => left.delete(page));
  left.set(page, Date.now());
  await watchOpenDocuments(page);
}

/** Whether loading the page anew would lose more than what an automation has filled in there. */
export async function holdsOwnWords(page: Page): Promise<boolean> {
  const since = left.get(page);
  return (since === undefined || (await hasWrittenSince(page, since))) && isFilledIn(page);
}

/** When the task itself had its hands on the page. Without targets it may have written anywhere. */
export interface OwnInput {
  readonly from: number;
  to: number;
  /** As the fields were called first. */
  readonly targets: readonly string[];
}

/**
 * Marks the fields in which the person has written since the task began. Who asks for something new knows what they have
 * written themselves, but still counts on what they have corrected.
 */
export function markOwnWords(
  fields: FieldState,
  { began, asked, ownInputs, theirInputs, isAddition }: Omit<PageWork, 'words'>,
): FieldState {
  return fields.map(({ writtenAt: lastWrittenAt = 0, unwritten, writtenIn, ...field }) => {
    const { firstTarget = field.target, value } = field;
    const place = writtenIn ?? firstTarget;
    const isTasks = ownInputs.some(
      ({ from, to, targets }) =>
        lastWrittenAt >= from &&
        lastWrittenAt <= to &&
        // A box is also ticked by its label.
        (targets.length === 0 || targets.includes(place) || !holdsText(field)),
    );
    const earlier: Partial<TheirInput> = theirInputs.get(firstTarget) ?? {};
    const { at = 0, before = unwritten } = earlier;
    const writtenAt = !isTasks ? lastWrittenAt : value ? at : 0;
    const isCorrected = ownInputs.some(({ to, targets }) => to < writtenAt && targets.includes(place));
    const beforeRequest = writtenAt <= asked;
    if (writtenAt <= began || (beforeRequest && !isAddition && !isCorrected)) {
      theirInputs.set(firstTarget, { at: writtenAt, before: value });
      return field;
    }
    // Some editors don't tell that the task has written there.
    const isNews = writtenAt !== at;
    const addition = isNews ? addedTo(before, value) : earlier.addition;
    const rest = addition && asWords(value).replace(asWords(addition), ' ');
    theirInputs.set(firstTarget, { at: writtenAt, addition, before: isNews ? before : rest });
    return {
      ...field,
      changedByPerson: true,
      ...(beforeRequest && { beforeRequest }),
      ...(addition && { addition }),
    };
  });
}

/** The words that a text has more than before, in one place. Undefined where any have gone for them. */
function addedTo(before: string | undefined, now: string): string | undefined {
  if (before === undefined) return undefined;
  const [old, words] = [wordsAndSigns(before), wordsAndSigns(now)];
  const start = words.findIndex((word, index) => word !== old[index]);
  const end = start + words.length - old.length;
  const isAdded = start >= 0 && end > start && old.slice(start).join(' ') === words.slice(end).join(' ');
  return isAdded ? words.slice(start, end).join(' ') : undefined;
}

/** Whether all that the person has added to a text is still in the next one. */
const keepsAddition = ({ field: { addition }, next }: Replacement): boolean =>
  addition !== undefined && asWords(next).includes(asWords(addition));

/**
 * Gives up the person's texts that an action replaces. They have agreed to that or asked for it, so these are
 * no longer theirs.
 */
export function giveUpReplaced(
  { observation, work }: Pick<RunState, 'observation' | 'work'>,
  change: Change,
) {
  for (const replacement of replacedFields(observation, change)) {
    const { field } = replacement;
    if (!keepsAddition(replacement)) work.theirInputs.delete(field.firstTarget ?? field.target);
  }
}

interface Change {
  readonly tool: string;
  readonly args: ActionArguments;
}

/** Whether an action would replace what the person has written or chosen since they last asked for anything. */
export function losesOwnWords(observation: SeenFields, change: Change): boolean {
  return replacedFields(observation, change).some(
    (replacement) =>
      replacement.field.changedByPerson && !replacement.field.beforeRequest && !keepsAddition(replacement),
  );
}

/**
 * The person's texts that an action would lose. What the person has corrected before they went on in words,
 * and longer texts that would go for another one, and not for their own shorter or corrected form. Who plans
 * that has often only thought of what is to be added.
 */
export function droppedTexts(
  { observation, ownTexts, work }: Pick<RunState, 'observation' | 'ownTexts' | 'work'>,
  change: Change,
): readonly (Replacement & { readonly mustAsk: boolean })[] {
  const share = (words: readonly string[], of: readonly string[]) =>
    words.length > 0 ? words.filter((word) => of.includes(word)).length / words.length : 0;
  function isDropped({ field, next }: Replacement): boolean {
    const { target, firstTarget = target } = field;
    if (field.secret || field.control === 'input' || !holdsText(field) || ownTexts.has(firstTarget))
      return false;
    const [before, after] = [wordsOf(field.value), wordsOf(next)];
    return before.length > 2 && share(before, after) < 1 / 2 && share(after, before) < 2 / 3;
  }
  return replacedFields(observation, change).flatMap((replacement) => {
    const { field, next } = replacement;
    const isLost = isDropped(replacement);
    const isShorter = next.length < oneLine(field.value).length;
    const isCorrected =
      field.beforeRequest === true && !keepsAddition(replacement) && !isGivenAnew(replacement, work.words);
    // What they ask anew may well be about that.
    const mustAsk = (isCorrected && work.isAddition) || (isLost && isShorter);
    return isCorrected || isLost ? [{ field, next, mustAsk }] : [];
  });
}

/** How pages warn in a dialog of their own before something that is written there goes. */
const DISCARDS =
  /unsaved|not (?:been )?saved|discard|(?:lose|lost)\b|verwerf|(?:nicht |un)gespeichert|verloren|non (?:enregistr|sauvegard)|sin guardar|descart|non salvat|scart|niet (?:opgeslagen|bewaard)|保存されて|破棄/i;
/** The button by which everything stays as it is. */
export const KEEPS =
  /^(?:cancel|no|stay|keep editing|continue editing|go back|abbrechen|nein|bleiben|weiter bearbeiten|annuler|non|cancelar|annulla|annuleren|キャンセル)$/i;

/** Whether a press may answer the page's question that what was written there may go. */
export function mayDiscard({ snapshot }: Pick<Observation, 'snapshot'>, { tool, args }: Change): boolean {
  const { target = '' } = args;
  const name = findNode(snapshot, target)?.text?.trim() ?? '';
  return tool === 'browser_click' && DISCARDS.test(dialogWords(snapshot, target)) && !KEEPS.test(name);
}

/**
 * Whether the person has given the new text themselves. "But only 3 packets" gives the next value itself. Of
 * a longer text it may be what is to be added.
 */
function isGivenAnew({ field, next }: Replacement, words: string): boolean {
  const given = wordsOf(next).join(' ');
  const isLong = holdsText(field) && wordsOf(field.value).length > 2;
  return given !== '' && !isLong && ` ${wordsOf(words).join(' ')} `.includes(` ${given} `);
}

/** What a field holds, as others are told it. */
export function standingText(field: FieldStateEntry): string {
  if (field.secret) return '•••';
  if (typeof field.checked === 'boolean' && !holdsText(field)) return field.checked ? 'ticked' : 'not ticked';
  return (field.selected?.join(', ') || field.value).trim();
}

interface Replacement {
  readonly field: FieldStateEntry;
  readonly next: string;
}

type SeenFields = Pick<Observation, 'fieldState' | 'snapshot'>;

function replacedFields(
  { fieldState, snapshot }: SeenFields,
  { tool, args }: Change,
): readonly Replacement[] {
  const { target = '', text, fields = [], values, key = '' } = args;
  const focused = tool === 'browser_press_key' ? focusedReference(snapshot) : null;
  const given = new Map<string, readonly string[]>(
    fields.map((field) => [field.target, [String(field.value)]]),
  );
  if (tool === 'browser_type') given.set(target, [text ?? '']);
  if (tool === 'browser_select_option') given.set(target, values ?? []);
  return fieldState.flatMap((field) => {
    const isPressed = tool === 'browser_click' && field.target === target && !args.select;
    const next =
      isPressed && isTicked(field)
        ? [String(field.type === 'radio' || !field.checked)]
        : field.target === focused
          ? leftByKey(field, key)
          : given.get(field.target);
    return next === undefined || keeps(field, next) ? [] : [{ field, next: oneLine(next.join(', ')) }];
  });
}

/** What a key leaves of what a field holds. Undefined where it takes nothing away. */
function leftByKey(field: FieldStateEntry, key: string): readonly string[] | undefined {
  const { control, type, value, checked, selection = '', changedByPerson } = field;
  const isMove = /^(?:Arrow|Home|End|Page)/.test(key);
  if (type === 'checkbox') return key === 'Space' ? [String(!checked)] : undefined;
  if (!holdsText(field)) return isMove ? [] : undefined;
  if (isMove || key === 'Tab' || key === 'Escape' || (key === 'Enter' && control === 'input'))
    return undefined;
  const [text, marked] = [oneLine(value), oneLine(selection)];
  if (marked) return [text.includes(marked) ? text.replace(marked, '') : ''];
  // Nobody knows at which words the caret stands.
  return changedByPerson && (key === 'Backspace' || key === 'Delete') ? [''] : undefined;
}

const isTicked = ({ type = '' }: FieldStateEntry) => type === 'checkbox' || type === 'radio';

/** Whether all that stands in a field is still there with the next value. Only the person's own choice counts as one. */
function keeps(field: FieldStateEntry, next: readonly string[]): boolean {
  const { value, checked, selected, changedByPerson } = field;
  if (holdsText(field)) {
    const [after, before] = [oneLine(next.join('\n')), oneLine(value)];
    return before || !changedByPerson ? after.includes(before) : !after;
  }
  if (!changedByPerson) return true;
  if (isTicked(field)) return saysYes(next[0] ?? '') === checked;
  return (
    next.length > 0 &&
    next.every((one) => one === value || selected?.some((label) => oneLine(label) === oneLine(one)))
  );
}

const wordsAndSigns = (text: string) => text.match(/[\p{L}\p{N}]+(?:[.,:'-][\p{L}\p{N}]+)*|\S/gu) ?? [];
const asWords = (text: string) => ` ${wordsAndSigns(text).join(' ')} `;
const wordsOf = (text: string) => text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
