import type { ElementHandle, Page } from 'playwright-core';

import { linesInEditor } from '#shared/browser/editor-lines.in-page.ts';
import { withHelper } from '#shared/browser/with-helper.ts';
import { createTextMeasures } from '#shared/writing/text-measures.in-page.ts';
import { EDITOR_CHANGED } from '../evidence/action-error.ts';
import { comesToHold, hearsOfCaret, selectDrawnStretch, selectStretch } from '../session/targets.in-page.ts';

/**
 * Makes another text of a rich one as a person does, only where the two differ: what is written anew has lost its links,
 * lists and headings. `write` puts words in the place of what is selected. False where nothing of it stays: then the whole
 * is for the caller to replace. Where the editor shows another text than was read there, the rest is left as it is.
 */
export async function changeText(
  page: Page,
  editor: ElementHandle,
  text: string,
  write = (words: string) => writeAtOnce(page, editor, words),
): Promise<boolean> {
  const field = editor as ElementHandle<HTMLElement>;
  const before = (await field.evaluate(linesInEditor)).replaceAll('\u00A0', ' ');
  const changes = createTextMeasures().differences(before, text);
  async function select(stretch: { text: string; start: number; end: number }): Promise<void> {
    if (!(await field.evaluate(SELECT_STRETCH, stretch))) throw new Error(EDITOR_CHANGED);
  }
  const isWhole = changes.some(({ start, end }) => !`${before.slice(0, start)}${before.slice(end)}`.trim());
  if (isWhole) return false;
  // A page that saves by itself would not hear of a text that stands there already, unsaved.
  if (changes.length === 0 && text) {
    await select({ text: before, start: before.length, end: before.length });
    await write(' ');
    await page.keyboard.press('Backspace');
  }
  // From the end, so that the words before are still where they were.
  for (const { start, end, newStart, newEnd } of changes.toReversed()) {
    await select({ text: before, start, end });
    const words = text.slice(newStart, newEnd);
    const withoutBreaks = (some: string) => some.replaceAll('\n', '');
    if (withoutBreaks(words) || start < end) await write(withoutBreaks(words));
    // Only then are they parted into lines: in many editors the caret stays before a new line.
    for (const { index } of words.matchAll(/\n/g)) {
      const written = words.slice(0, index) + withoutBreaks(words.slice(index));
      const place = start + index;
      const now = before.slice(0, start) + written + before.slice(end);
      await select({ text: now, start: place, end: place });
      await write('\n');
    }
  }
  // Some write quotation marks and lists in their own way: what stands there is seen in the next look.
  await field.evaluate(withHelper(linesInEditor, comesToHold), text);
  return true;
}

const SELECT_STRETCH = withHelper(selectStretch, selectDrawnStretch);

/**
 * Parts a text into its lines again where the editor has run some together, as those of single paragraphs do. No chat sends
 * at this key. `write` puts a text in the place of all that stands there.
 */
export async function restoreLines(
  page: Page,
  editor: ElementHandle,
  text: string,
  write: (text: string) => Promise<void>,
): Promise<void> {
  const field = editor as ElementHandle<HTMLElement>;
  const read = async () => (await field.evaluate(linesInEditor)).replaceAll('\u00A0', ' ');
  const breaks = [...text.matchAll(/\n/g)];
  const joined = text.replaceAll('\n', '');
  let now = breaks.length > 0 ? await read() : text;
  // Between paragraphs an editor may need no empty lines.
  if (now.replaceAll('\n', '') !== joined || filledLines(now) === filledLines(text)) return;
  for (let tries = 0; tries < MOST_TRIES && now !== text; tries++) {
    if (now !== joined) await write(joined);
    for (const [before, { index }] of [...breaks.entries()].toReversed()) {
      const place = index - before;
      if (!(await field.evaluate(SELECT_STRETCH, { text: joined, start: place, end: place }))) return;
      await field.evaluate(hearsOfCaret);
      await page.keyboard.press('Shift+Enter');
    }
    await field.evaluate(hearsOfCaret);
    now = await read();
  }
}

const MOST_TRIES = 3;
const filledLines = (text: string) => text.match(/^.*\S.*$/gm)?.join('\n');

/** An editor that hears of a selection and of line breaks only by keys. */
const HEARS_KEYS = '.public-DraftEditor-content';

async function writeAtOnce({ keyboard }: Page, editor: ElementHandle, words: string): Promise<void> {
  const hearsKeys = await editor.evaluate((field, names) => (field as Element).matches(names), HEARS_KEYS);
  if (hearsKeys) await keyboard.press('Shift');
  if (!words) return keyboard.press('Delete');
  if (words === '\n' && hearsKeys) await keyboard.press('Shift+Enter');
  else await keyboard.insertText(words);
}
