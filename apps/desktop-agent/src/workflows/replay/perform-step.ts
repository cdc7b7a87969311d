// Does to an element what the user once did to it.
import type { Locator, Page } from 'playwright-core';

import { codedError, errorMessage } from '#shared/coded-error.ts';
import type { RecordedStep, RecordedTarget } from '#shared/workflows/recording.ts';
import { getRequestCancellationSignal } from '../../execution/request-cancellation.ts';
import { gripPosition } from '../recording/recording-format.ts';
import { elementLabel, isUsable } from './elements.in-page.ts';
import { recordedElementLocator, TARGET_NOT_FOUND } from './find-element.ts';

const within = (timeout: number) => ({ timeout, signal: getRequestCancellationSignal() ?? undefined });

export async function executeRecordedBrowserAction(
  page: Page,
  step: RecordedStep,
  target: Locator,
): Promise<unknown> {
  const options = within(15_000);
  switch (step.action) {
    case 'click':
      return clickRecordedElement(target);
    case 'fill':
      return target.fill(step.value ?? '', options);
    case 'select':
      return target.selectOption(step.value ?? '', options);
    case 'check':
      return target.setChecked(step.checked === true, options);
    case 'press':
      return target.press(step.key || 'Enter', options);
    case 'drag':
      return drag(page, step, target);
    default:
      throw new Error('Unsupported recorded browser action.');
  }
}

async function clickRecordedElement(target: Locator): Promise<void> {
  await target.scrollIntoViewIfNeeded(within(5000)).catch(() => {});
  try {
    await target.click(within(7000));
  } catch (error) {
    const isOutside =
      /outside of the viewport/i.test(errorMessage(error)) && !getRequestCancellationSignal()?.aborted;
    if (!isOutside || !(await target.evaluate(isUsable, true, within(1000)).catch(() => false))) throw error;
  }
}

/** Both ends are checked before the pointer goes down: half a drag may drop something anywhere. */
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
    await source.dragTo(destination, { ...within(15_000), sourcePosition, targetPosition });
  } finally {
    await page.mouse.up().catch(() => {});
  }
}

async function requireUnchanged(element: Locator, { label }: RecordedTarget): Promise<void> {
  const isSame =
    (await element.evaluate(isUsable, false, within(5000))) &&
    (!label || (await element.evaluate(elementLabel, true, within(5000))).slice(0, 160) === label);
  if (!isSame) throw codedError('RECORDED_DRAG_TARGET_CHANGED', 'Recorded drag target changed.');
}

/** Nothing for an end that is gripped at its centre. */
async function gripPoint(element: Locator, { position }: RecordedTarget) {
  if (!position) return undefined;
  if (!gripPosition(position)) throw new Error('Invalid recorded drag position.');
  await element.scrollIntoViewIfNeeded(within(5000));
  const box = await element.boundingBox(within(5000));
  if (!box?.width || !box.height) throw new Error('Recorded drag target is unavailable.');
  return { x: position.x * box.width, y: position.y * box.height };
}
