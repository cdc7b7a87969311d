// Does to an element what the user once did to it.
import type { Locator, Page } from 'playwright-core';

import { codedError, errorMessage } from '#shared/coded-error.ts';
import { elementLabel } from '#shared/workflows/element-label.in-page.ts';
import { lettersOf } from '#shared/workflows/letters.in-page.ts';
import type { RecordedStep, RecordedTarget } from '#shared/workflows/recording.ts';
import { type TextFormat, textFormats } from '#shared/workflows/text-formats.in-page.ts';
import { fillBeside, readBrowserContext, setTicked, takeKeys } from '../../browser/contract.ts';
import { getRequestCancellationSignal } from '../../execution/request-cancellation.ts';
import { gripPosition } from '../recording/recording-format.ts';
import { chooseOptions } from './choose-option.ts';
import { isUsable, placeBesideList, selectGap, selectLetters, takeUpField } from './elements.in-page.ts';
import { recordedElementLocator, TARGET_NOT_FOUND } from './find-element.ts';
import type { Patience } from './patience.ts';

/** The longest text that is typed key by key. A longer one arrives in one piece. */
const MOST_KEYS = 500;
/** In how many steps the pointer is dragged. Lists make room for what passes over their entries. */
const DRAG_STEPS = 10;

const LONGEST_QUESTION_MS = 90_000;

const within = (timeout: number) => ({ timeout, signal: getRequestCancellationSignal() ?? undefined });

export async function executeRecordedBrowserAction(
  page: Page,
  step: RecordedStep,
  target: Locator,
  needsCaret: boolean,
  patience: Patience,
): Promise<unknown> {
  const options = within(15_000);
  switch (step.action) {
    case 'click':
      return clickRecordedElement(target, step);
    case 'fill': {
      const text = step.value ?? '';
      if (!needsCaret && (await target.evaluate(fillBeside, { text, leaves: true }, options))) return;
      await target.evaluate(takeKeys, undefined, options);
      return type(page, target, text);
    }
    case 'select':
      return chooseOptions(target, step, options, patience.element);
    case 'check':
      return tick(target, step);
    case 'press':
      await target.evaluate(takeKeys, undefined, options);
      return target.press(step.key || 'Enter', options);
    case 'drag':
      return drag(page, step, target);
    default:
      throw new Error('Unsupported recorded browser action.');
  }
}

/** Ticks a box or not. With Shift a list ticks all boxes from the last one on. */
async function tick(box: Locator, { checked = false, held }: RecordedStep): Promise<void> {
  const options = within(15_000);
  if (!held) return setTicked(box, checked, options);
  if ((await box.isChecked(options)) !== checked) await box.click({ ...options, modifiers: [...held] });
}

/** Types as a person does, as far as pages notice: many answer to the keys, and editors keep what stands there. */
async function type(page: Page, target: Locator, value: string): Promise<void> {
  const options = within(15_000);
  // Some editors keep an invisible letter after bold words, and the browser tells a line after that.
  const text = value.replace(/\r|\ufeff\n*$/g, '');
  const { kind, written } = await target.evaluate(takeUpField, null, options);
  if (kind === 'value') return target.fill(text, options);
  if (kind === 'editor') {
    const now = oneBreakPerParagraph(written);
    const wanted = oneBreakPerParagraph(text);
    const rest = wanted.startsWith(now) ? wanted.slice(now.length) : null;
    if (rest === null) await correct(page, target, now, wanted);
    else if (/\n/.test(rest) || rest.length > MOST_KEYS) await page.keyboard.insertText(rest);
    else await target.pressSequentially(rest, options);
    return restoreEmptyLines(page, target, text);
  }
  const last = text.at(-1) ?? '';
  if (!/[\p{L}\p{N}]/u.test(last)) return target.fill(text, options);
  await target.fill(text.slice(0, -1), options);
  await target.pressSequentially(last, options);
  const { written: typed } = await target
    .evaluate(takeUpField, null, within(1000))
    .catch(() => ({ written: text }));
  if (!typed.startsWith(text)) await target.fill(text, options);
}

/** Writes only what differs: what is written anew loses its bold words, links and lists. */
async function correct(page: Page, editor: Locator, now: string, wanted: string): Promise<void> {
  const options = within(15_000);
  let from = 0;
  while (from < now.length && now[from] === wanted[from]) from += 1;
  while (from > 0 && /[\s\udc00-\udfff]/.test(now[from] ?? '')) from -= 1;
  let same = 0;
  const most = Math.min(now.length, wanted.length) - from;
  while (same < most && now.at(-1 - same) === wanted.at(-1 - same)) same += 1;
  // It begins and ends with a letter, as blanks can't be selected.
  const endsInside = () => /^\s|^[\s\S][\udc00-\udfff]/.test(now.slice(-1 - same));
  while (same > 0 && (same === most || endsInside())) same -= 1;

  const text = wanted.slice(from, wanted.length - same);
  const letters = {
    from: lettersOf(now.slice(0, from)).length,
    to: same > 0 ? lettersOf(now.slice(0, -same)).length : Number.MAX_SAFE_INTEGER,
  };
  const written = lettersOf((await editor.textContent(options)) ?? '');
  if (!text || written !== lettersOf(now)) return editor.fill(wanted, options);
  await editor.evaluate(selectLetters, letters, options);
  await page.keyboard.insertText(text);
}

/** Gives the lines as many breaks between them as were recorded. Enter would send a message in a chat. */
async function restoreEmptyLines(page: Page, editor: Locator, recorded: string): Promise<void> {
  const options = within(5000);
  const wanted = breaksByLetter(recorded);
  const joined = new Set<number>();
  for (let before = ''; ; ) {
    const written = await editor.innerText(options);
    const now = breaksByLetter(written);
    const other = [...wanted].find(([letter, breaks]) => {
      const there = now.get(letter) ?? breaks;
      return there < breaks || (there > breaks && !joined.has(letter));
    });
    if (!other || written === before || lettersOf(written) !== lettersOf(recorded)) break;
    before = written;
    const [after, breaks] = other;
    const isCaret = (now.get(after) ?? 0) < breaks;
    if (!isCaret) joined.add(after);
    await editor.evaluate(selectGap, { after, isCaret }, options);
    await page.keyboard.insertText('\n');
  }
}

/** How many line breaks a browser tells after which letter. */
function breaksByLetter(text: string): Map<number, number> {
  const breaks = [...text.trim().matchAll(/\n+/g)];
  return new Map(
    breaks.map(({ 0: { length }, index }) => [lettersOf(text.trim().slice(0, index)).length, length]),
  );
}

/**
 * Switches bold, italic and underlined letters by their keys until the text looks as it did when it was recorded.
 * Tells whether it does, as links and lists can't be made in this way.
 */
export async function restoreFormats(
  page: Page,
  editor: Locator,
  recorded: readonly TextFormat[],
): Promise<boolean> {
  const options = within(5000);
  const read = () => editor.evaluate(textFormats, null, options);
  const missingIn = (some: readonly TextFormat[], all: readonly TextFormat[]) =>
    all.filter(
      ({ as, from, to }) => !some.some((one) => one.as === as && one.from === from && one.to === to),
    );
  const toggle = async (formats: readonly TextFormat[]) => {
    for (const format of formats.filter(({ as }) => /^[biu]$/.test(as))) {
      await editor.evaluate(selectLetters, format, options);
      await page.keyboard.press(`ControlOrMeta+${format.as}`);
    }
    if (formats.length > 0) await editor.evaluate(takeUpField, null, options);
  };
  await toggle(missingIn(recorded, await read()));
  await toggle(missingIn(await read(), recorded));
  const now = await read();
  return missingIn(now, recorded).length + missingIn(recorded, now).length === 0;
}

/** A text with one line break between two paragraphs. Browsers tell two there, and one between two lines. */
const oneBreakPerParagraph = (text: string) =>
  text
    .replace(/[\u200b\ufeff]/g, '')
    .replace(/\u00a0/g, ' ')
    .replace(/\n+/g, '\n')
    .replace(/^\n/, '');

async function clickRecordedElement(target: Locator, step: RecordedStep): Promise<void> {
  const position = await gripPoint(target, step);
  const modifiers = [...(step.held ?? [])];
  // A menu that opened under the pointer covers what stands behind it until that has left.
  const isCovered = () =>
    target.hover({ ...within(1000), position, trial: true }).then(
      () => false,
      (error) => /intercepts pointer events/.test(errorMessage(error)),
    );
  if (await isCovered()) {
    const page = target.page();
    await page.mouse.move(-1, -1);
    // A list of several choices stays open until one clicks beside it, which is no step of its own.
    const place =
      (await isCovered()) &&
      (await target.evaluate(placeBesideList, undefined, within(1000)).catch(() => null));
    if (place) await page.mouse.click(place.x, place.y);
  }
  if (step.twice) return target.dblclick({ ...within(15_000), position, modifiers });
  await target.scrollIntoViewIfNeeded(within(5000)).catch(() => {});
  try {
    await target.click({ ...within(7000), position, modifiers });
  } catch (error) {
    if (/performing click action/.test(errorMessage(error)) && (await hasAsked(target.page()))) return;
    const isOutside =
      /outside of the viewport/i.test(errorMessage(error)) && !getRequestCancellationSignal()?.aborted;
    // A click by a script holds no keys.
    if (!isOutside || step.held || !(await target.evaluate(isUsable, true, within(1000)).catch(() => false)))
      throw error;
  }
}

/**
 * Whether the page has asked something: "Are you sure?" is for the person to answer. Until then the page stands still,
 * and with it the click that made it ask.
 */
async function hasAsked(page: Page): Promise<boolean> {
  const answers = (timeoutMs: number) =>
    readBrowserContext(() => page.evaluate(() => true).catch(() => true), { timeoutMs });
  return !(await answers(1000)) && (await answers(LONGEST_QUESTION_MS)) === true;
}

/** Drags an element. Both ends are checked before the pointer goes down: half a drag may drop something anywhere. */
async function drag(page: Page, step: RecordedStep, source: Locator): Promise<void> {
  const { destination: end, pageUrl } = step;
  if (!end || (pageUrl && end.pageUrl && pageUrl !== end.pageUrl))
    throw new Error('Invalid recorded drag destination.');
  const destination = await recordedElementLocator(page, end);
  if (!destination) throw new Error(TARGET_NOT_FOUND);

  await requireUnchanged(source, step);
  await requireUnchanged(destination, end);
  for (const one of [source, destination]) await one.hover({ ...within(15_000), trial: true });
  const sourcePosition = await gripPoint(source, step);
  const targetPosition = await gripPoint(destination, end);
  try {
    await source.dragTo(destination, {
      ...within(15_000),
      sourcePosition,
      targetPosition,
      steps: DRAG_STEPS,
    });
  } finally {
    await page.mouse.up().catch(() => {});
  }
}

async function requireUnchanged(element: Locator, { label }: RecordedTarget): Promise<void> {
  const labelNow = () => element.evaluate(elementLabel, { labels: true, typed: true }, within(5000));
  const isSame =
    (await element.evaluate(isUsable, false, within(5000))) &&
    (!label || (await labelNow()).slice(0, 160) === label);
  if (!isSame) throw codedError('RECORDED_DRAG_TARGET_CHANGED', 'Recorded drag target changed.');
}

/** The point at which an element is gripped. Nothing for one that is gripped at its centre. */
async function gripPoint(element: Locator, { position }: RecordedTarget) {
  if (!position) return undefined;
  if (!gripPosition(position)) throw new Error('Invalid recorded drag position.');
  await element.scrollIntoViewIfNeeded(within(5000));
  const box = await element.boundingBox(within(5000));
  if (!box?.width || !box.height) throw new Error('Recorded drag target is unavailable.');
  return { x: position.x * box.width, y: position.y * box.height };
}
