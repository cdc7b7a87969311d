// Texts that others write in, too: a replay changes them as they are now, and brings back none from the recording.
import type { Locator } from 'playwright-core';

import { isOneOf } from '#shared/checks.ts';
import { codedError } from '#shared/coded-error.ts';
import { lettersOf } from '#shared/workflows/letters.in-page.ts';
import type { RecordedStep } from '#shared/workflows/recording.ts';
import { repeatTextChange } from '#shared/workflows/text-change.ts';
import { losesWriting, taskInputsOn } from '../../browser/contract.ts';
import { stepName } from '../recording/recording-format.ts';
import { takeUpField, textInField } from './elements.in-page.ts';

export const TEXT_CHANGED = 'WORKFLOW_TEXT_CHANGED';

const ENTRIES = ['fill', 'select', 'check'] as const;

/** By field: the text that the replay found there, and how it has left it. */
export type Texts = Map<string, { readonly found: string; readonly left: string }>;

/** Whether the person gave the words a format that they don't get from those beside them. */
export function hasOwnFormat({ formats = [], change, value = '' }: RecordedStep): boolean {
  const start = lettersOf(value.slice(0, change?.start)).length;
  const end = lettersOf(value.slice(0, value.length - (change?.end ?? 0))).length;
  return formats.some(({ from, to }) => start === end || (from >= start && to <= end));
}

/** Does a step in the text that is there now. Enter may come before what is then added. */
export async function inPresentText(
  texts: Texts,
  step: RecordedStep,
  target: Locator,
  remaining: readonly RecordedStep[],
  act: (step: RecordedStep) => Promise<unknown>,
): Promise<void> {
  const { action, value = '' } = step;
  const isOfField = (one: RecordedStep) =>
    isOneOf(one.action, ENTRIES) && one.selector === step.selector && one.frame === step.frame;
  const next = isOneOf(action, ENTRIES) ? step : remaining.find(isOfField);
  const entry = { next: entered(next), taskInputs: taskInputsOn(target.page()) };
  if (await target.evaluate(losesWriting, entry, { timeout: 1000 }).catch(() => false)) {
    const what = `You have changed ${stepName(step)} yourself, so the automation stopped there and left it as it is.`;
    throw textChanged(`${what} Do the rest yourself, or load the page anew and run the automation again.`);
  }
  if (!next?.change || action === 'click') return void (await act(step));

  const read = () => target.evaluate(textInField, null, { timeout: 1000 }).catch(() => '');
  const field = `${step.tab} ${step.frame} ${step.selector}`;
  const now = await read();
  const last = texts.get(field);
  const found = last && lettersOf(last.left) === lettersOf(now) ? last.found : now;
  if (action === 'press') {
    // The keys that led to the end of the text are no steps.
    if (next.change.end === 0) await target.evaluate(takeUpField, null, { timeout: 1000 });
    await act(step);
  } else {
    // The last run may have left it so.
    const isAsRecorded = [step, ...remaining].some(
      (one) => isOfField(one) && lettersOf(one.value ?? '') === lettersOf(found),
    );
    const text = isAsRecorded ? value : repeatTextChange(value, next.change, found);
    if (text === null) {
      const what = `The text in ${stepName(step)} is another one than when you recorded this, so it was left as it is.`;
      throw textChanged(`${what} Change it yourself, or record this again.`);
    }
    await act(text === value ? step : { ...step, value: text, formats: undefined });
  }
  texts.set(field, { found, left: await read() });
}

/** What a step leaves in its field, whatever stood there. */
function entered({ action, change, checked, value = '', values = [value] }: Partial<RecordedStep> = {}) {
  if (action === 'check') return [String(checked === true)];
  return isOneOf(action, ['fill', 'select']) && !change ? values : null;
}

const textChanged = (message: string) => codedError(TEXT_CHANGED, message, { retryable: false });
