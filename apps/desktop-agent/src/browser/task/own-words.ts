// What the person writes on the page while a task works there stays theirs.
import type { Page } from 'playwright-core';

import { readBrowserContext } from '../safety/bounded-read.ts';
import { lastWriting, noteWriting } from '../targets/field-state.in-page.ts';
import { type FieldState, type FieldStateEntry, holdsText } from '../targets/field-state.ts';
import type { ActionArguments } from './execute.ts';
import type { RunState } from './run-state.ts';

/** Since when the page is worked on for the same words, which may take several runs. */
const began = new WeakMap<Page, { readonly words: string; readonly at: number }>();

/** Who asks for something new knows what stands on the page. */
export function beginFor(page: Page, words: string | null): number {
  const earlier = began.get(page);
  const isSame = earlier && (words === null || words === earlier.words);
  const begin = isSame ? earlier : { words: words ?? '', at: Date.now() };
  began.set(page, begin);
  return begin.at;
}

/** Begins to note when somebody writes in a field, and gives what ends it. */
export async function watchWriting(page: Page): Promise<() => Promise<void>> {
  const forNewDocuments = await page.addInitScript(noteWriting).catch(() => null);
  const frames = page.frames().filter((frame) => frame.url());
  await Promise.all(
    frames.map((frame) =>
      readBrowserContext(() => frame.evaluate(noteWriting).catch(() => null), { signal: null }),
    ),
  );
  return async () => {
    // The page may be gone.
    await Promise.resolve(forNewDocuments?.[Symbol.asyncDispose]()).catch(() => {});
  };
}

/** Also when the page doesn't say. */
export async function hasWrittenSince(page: Page, since: number): Promise<boolean> {
  const frames = page.frames().filter((frame) => frame.url());
  const times = await Promise.all(
    frames.map((frame) =>
      readBrowserContext(() => frame.evaluate(lastWriting).catch(() => null), { signal: null }),
    ),
  );
  return times.some((time) => time == null || time >= since);
}

/** When the task itself had its hands on the page. Without targets it may have written anywhere. */
export interface OwnInput {
  readonly from: number;
  to: number;
  readonly targets: readonly string[];
}

/** Marks the fields in which the person has written since. */
export function markOwnWords(fields: FieldState, since: number, inputs: readonly OwnInput[]): FieldState {
  return fields.map(({ writtenAt = 0, ...field }) => {
    const isTasks = inputs.some(
      ({ from, to, targets }) =>
        writtenAt >= from && writtenAt <= to && (targets.length === 0 || targets.includes(field.target)),
    );
    return writtenAt > since && !isTasks ? { ...field, changedByPerson: true } : field;
  });
}

/** Whether typing would replace words that the person has written meanwhile. */
export function losesOwnWords(fieldState: FieldState, args: ActionArguments): boolean {
  return replacedTexts(fieldState, args).some(({ field }) => field.changedByPerson);
}

/**
 * A longer text that would go for another one, and not for its own shorter or corrected form. Who plans that has often
 * only thought of what is to be added.
 */
export function droppedText(
  { observation, ownTexts }: Pick<RunState, 'observation' | 'ownTexts'>,
  args: ActionArguments,
): (Replacement & { readonly isShorter: boolean }) | null {
  const share = (words: readonly string[], of: readonly string[]) =>
    words.length > 0 ? words.filter((word) => of.includes(word)).length / words.length : 0;
  const dropped = replacedTexts(observation.fieldState, args).find(({ field, next }) => {
    if (field.control === 'input' || field.secret || ownTexts.has(field.target)) return false;
    const [before, after] = [wordsOf(field.value), wordsOf(next)];
    return before.length > 2 && share(before, after) < 1 / 2 && share(after, before) < 2 / 3;
  });
  return dropped ? { ...dropped, isShorter: dropped.next.length < plain(dropped.field.value).length } : null;
}

interface Replacement {
  readonly field: FieldStateEntry;
  readonly next: string;
}

function replacedTexts(
  fieldState: FieldState,
  { target = '', text, fields = [] }: ActionArguments,
): readonly Replacement[] {
  const given = new Map(fields.map((field) => [field.target, String(field.value)]));
  if (text !== undefined) given.set(target, text);
  return fieldState.flatMap((field) => {
    const next = given.get(field.target);
    const stays = next === undefined || !holdsText(field) || plain(next).includes(plain(field.value));
    return stays ? [] : [{ field, next: plain(next) }];
  });
}

const plain = (written: string) => written.replace(/\s+/g, ' ').trim();
const wordsOf = (text: string) => text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
