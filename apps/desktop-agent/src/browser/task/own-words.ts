// What the person writes on the page while a task works there stays theirs.
import type { Page } from 'playwright-core';

import { readBrowserContext } from '../safety/bounded-read.ts';
import { lastWriting, noteWriting } from '../targets/field-state.in-page.ts';
import { type FieldState, type FieldStateEntry, holdsText } from '../targets/field-state.ts';
import type { ActionArguments } from './execute.ts';
import type { RunState } from './run-state.ts';

/** What is done on a page for one task, which may take several runs. */
export interface PageWork {
  readonly began: number;
  /** When the person last said something new about it, and what. */
  readonly asked: number;
  readonly words: string;
  /** When the task itself wrote on the page. */
  readonly ownInputs: OwnInput[];
}

const works = new WeakMap<Page, PageWork>();

/**
 * Who asks for something new knows what stands on the page. Who only adds to a task still counts on what they have
 * corrected there. Without words the task goes on as it was.
 */
export function workOn(page: Page, words: string | null, addsToTask: boolean): PageWork {
  const earlier = works.get(page);
  if (earlier && (words === null || words === earlier.words)) return earlier;
  const asked = Date.now();
  const { began, ownInputs } = (addsToTask && earlier) || { began: asked, ownInputs: [] };
  const work = { began, asked, words: words ?? '', ownInputs };
  works.set(page, work);
  return work;
}

/** The task goes on in a page that it has opened. */
export const takeWorkTo = (page: Page, work: PageWork): unknown => works.set(page, work);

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

/** Marks the fields in which the person has written since the task began. */
export function markOwnWords(
  fields: FieldState,
  { began, asked, ownInputs }: Omit<PageWork, 'words'>,
): FieldState {
  return fields.map(({ writtenAt = 0, ...field }) => {
    const isTasks = ownInputs.some(
      ({ from, to, targets }) =>
        writtenAt >= from && writtenAt <= to && (targets.length === 0 || targets.includes(field.target)),
    );
    if (writtenAt <= began || isTasks) return field;
    return { ...field, changedByPerson: true, ...(writtenAt <= asked && { beforeRequest: true }) };
  });
}

/** Whether typing would replace words that the person has written since they last asked for anything. */
export function losesOwnWords(fieldState: FieldState, args: ActionArguments): boolean {
  return replacedTexts(fieldState, args).some(({ field }) => field.changedByPerson && !field.beforeRequest);
}

/**
 * What the person has corrected before they went on in words, and longer texts that would go for another one, and not
 * for their own shorter or corrected form. Who plans that has often only thought of what is to be added.
 */
export function droppedTexts(
  { observation, ownTexts }: Pick<RunState, 'observation' | 'ownTexts'>,
  args: ActionArguments,
): readonly (Replacement & { readonly mustAsk: boolean })[] {
  const share = (words: readonly string[], of: readonly string[]) =>
    words.length > 0 ? words.filter((word) => of.includes(word)).length / words.length : 0;
  const dropped = replacedTexts(observation.fieldState, args).filter(({ field, next }) => {
    if (field.secret) return false;
    if (field.beforeRequest) return true;
    if (field.control === 'input' || ownTexts.has(field.target)) return false;
    const [before, after] = [wordsOf(field.value), wordsOf(next)];
    return before.length > 2 && share(before, after) < 1 / 2 && share(after, before) < 2 / 3;
  });
  return dropped.map(({ field, next }) => ({
    ...{ field, next },
    mustAsk: field.beforeRequest === true || next.length < plain(field.value).length,
  }));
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
