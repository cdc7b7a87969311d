// Whether the page still holds what a replay has entered. Some pages set a field back once they have heard of the server.
import type { Locator, Page } from 'playwright-core';

import { isOneOf } from '#shared/checks.ts';
import type { RecordedStep } from '#shared/workflows/recording.ts';
import { enteredIn, textInField } from './elements.in-page.ts';
import { recordedElementLocator } from './find-element.ts';

interface Entry {
  readonly page: Page;
  readonly step: RecordedStep;
  readonly before: string;
  readonly after: string;
}

/** What was entered, by field, since the last click or key that may have emptied a form. */
export type Entered = Map<string, Entry>;

const read = (element: Locator) => element.evaluate(enteredIn, null, { timeout: 1000 }).catch(() => '');

export async function noteEntered(
  entered: Entered,
  page: Page,
  step: RecordedStep,
  target: Locator,
  act: () => Promise<unknown>,
): Promise<void> {
  const isEntry = isOneOf(step.action, ['fill', 'select', 'check']);
  const staysInForm = isEntry || (isOneOf(step.control?.tag, ['input', 'textarea']) && step.key !== 'Enter');
  if (staysInForm) forgetTaken(entered);
  else entered.clear();
  if (!isEntry) return void (await act());

  const before = await read(target);
  await act();
  const field = `${step.tab} ${step.frame} ${step.selector}`;
  entered.delete(field);
  // Some fields refuse a value at once. What an editor makes of a text is its own affair.
  const isPlain = step.action === 'fill' && isOneOf(step.control?.tag, ['input', 'textarea']);
  const after = isPlain ? (step.value ?? '') : await read(target);
  entered.set(field, { page, step, before, after });
}

/** Leaves the last field, as it was when the recording was stopped: many save themselves then. */
export async function leaveLastField(entered: Entered): Promise<void> {
  const last = [...entered.values()].at(-1);
  const field = last && !last.page.isClosed() && (await recordedElementLocator(last.page, last.step));
  if (field) await field.blur({ timeout: 1000 }).catch(() => {});
  forgetTaken(entered);
}

/** A field that takes one entry after the other empties itself when it is left. */
function forgetTaken(entered: Entered): void {
  for (const [field, { before }] of entered) if (!before) entered.delete(field);
}

/**
 * A value in its plain form. Many fields put one into their own: "25" becomes "€ 25.00". After an earlier run
 * it stands there so.
 */
const plain = (value: string) =>
  value
    .toLowerCase()
    .replace(/([.,]\d*?)0+$/, '$1')
    .replace(/(?<!\d)0+(?=\d)/g, '')
    .replace(/[^\p{L}\p{N}]/gu, '');

/** The step whose entry is gone: the field shows again what stood there before. */
export async function findUndone(entered: Entered): Promise<RecordedStep | null> {
  for (const { page, step, before, after } of entered.values()) {
    // Lists that add what is chosen go back to their first entry, which says nothing.
    const saysNothing = before === '' && step.action === 'select';
    if (plain(before) === plain(after) || saysNothing || page.isClosed()) continue;
    const now = await recordedElementLocator(page, step);
    if (now && (await read(now)) === before) return step;
  }
  return null;
}

/**
 * The text that belongs into a field by the recording: what an earlier step has left there, else what a later one will
 * enter. Null where none does, and for the field of the step that failed.
 */
export async function findRecordedText(
  page: Page,
  field: Locator,
  { steps, stepIndex }: { readonly steps: readonly RecordedStep[]; readonly stepIndex: number },
  failed?: RecordedStep,
): Promise<string | null> {
  const element = await field.elementHandle({ timeout: 1000 }).catch(() => null);
  if (!element) return null;
  const isOfField = async (step: RecordedStep) => {
    const own = step.action === 'fill' ? await recordedElementLocator(page, step) : null;
    return own?.evaluate((one, other) => one === other, element, { timeout: 1000 }).catch(() => false);
  };
  if (failed && (await isOfField(failed))) return null;
  const done = steps.slice(0, stepIndex).reverse();
  for (const step of [...done, ...steps.slice(stepIndex)]) {
    if (!(await isOfField(step))) continue;
    const mayStay = step.change || done.includes(step);
    return (mayStay && (await element.evaluate(textInField))) || (step.value ?? '');
  }
  return null;
}
