// How a step of a plan finds its element, waits for it, presses keys and confirms what it filled in.
import type { Locator, Page } from 'playwright-core';

import type { BrowserPlanStep } from '#shared/browser/plan.ts';
import { oneLine } from '#shared/text/one-line.ts';

const READY_TIMEOUT_MS = 8000;
const COMMIT_TIMEOUT_MS = 3000;
const MOST_MATCHES = 25;
const SETTLE = { defaultMs: 1800, leastMs: 300, everyMs: 100, steadyReads: 3 };
const STEPS_WITHOUT_TARGET = ['goto', 'wait', 'bring_ui_to_front'];

/** The ways in which a step names its element. Those that it does not use are empty. */
export interface BrowserStepTarget {
  readonly selector: string;
  readonly label: string;
  readonly placeholder: string;
}

const ignore = () => {};

export function browserStepTarget(step: Partial<BrowserStepTarget>): BrowserStepTarget {
  const text = (value: unknown) => String(value ?? '').trim();
  return { selector: text(step.selector), label: text(step.label), placeholder: text(step.placeholder) };
}

/** The first visible element that the target names: by selector, else by label, else by placeholder. */
export async function firstVisibleSemanticLocator(
  page: Page,
  target: BrowserStepTarget,
): Promise<Locator | null> {
  for (const candidate of candidateLocators(page, target)) {
    const count = Math.min(await candidate.count().catch(() => 0), MOST_MATCHES);
    for (let index = 0; index < count; index++) {
      const match = candidate.nth(index);
      if (await match.isVisible().catch(() => false)) return match;
    }
  }
  return null;
}

function candidateLocators(page: Page, { selector, label, placeholder }: BrowserStepTarget): Locator[] {
  return [
    ...(selector ? [page.locator(selector)] : []),
    ...(label ? [page.getByLabel(label)] : []),
    ...(placeholder ? [page.getByPlaceholder(placeholder)] : []),
  ];
}

/** Waits for the step's element. Never fails: when the waits run out, the step's own action decides. */
export async function waitForBrowserStepReady(page: Page, step: BrowserPlanStep): Promise<void> {
  if (STEPS_WITHOUT_TARGET.includes(step.op)) return;
  await page.waitForLoadState('domcontentloaded', { timeout: READY_TIMEOUT_MS }).catch(ignore);
  for (const candidate of candidateLocators(page, browserStepTarget(step))) {
    if (await becomesVisible(candidate)) return;
  }
  if (step.op !== 'click_text' || !step.text) return;
  const named = page.getByText(step.text, { exact: true });
  if (await named.count().catch(() => 0)) await becomesVisible(named);
}

function becomesVisible(locator: Locator): Promise<boolean> {
  return locator
    .first()
    .waitFor({ state: 'visible', timeout: READY_TIMEOUT_MS })
    .then(
      () => true,
      () => false,
    );
}

/** Presses a key on the target, else on the focused control, and never on the page as a whole. */
export async function pressBrowserKey(
  page: Page,
  key: string,
  target: BrowserStepTarget,
): Promise<{ readonly targetScoped: true; readonly target?: 'focused-control' }> {
  const named = await firstVisibleSemanticLocator(page, target);
  if (named) {
    await named.press(key, { timeout: READY_TIMEOUT_MS });
    return { targetScoped: true };
  }
  // The host of a shadow root matches too, and comes before the control in it.
  const focused = page.locator(':focus:not(html, body)').last();
  if (!(await focused.isVisible().catch(() => false))) {
    throw new Error('No visible focused control was available for the keyboard action.');
  }
  await focused.press(key, { timeout: READY_TIMEOUT_MS });
  return { targetScoped: true, target: 'focused-control' };
}

/** What the field holds. Undefined where there is none. */
export async function readBrowserFieldValue(
  page: Page,
  target: BrowserStepTarget,
): Promise<string | undefined> {
  const field = await firstVisibleSemanticLocator(page, target);
  return field
    ?.evaluate(
      (element: HTMLElement) =>
        // biome-ignore lint/performance/useDomNodeTextContent: what the user sees is read
        String('value' in element ? element.value : element.innerText || element.textContent || ''),
      undefined,
      { timeout: COMMIT_TIMEOUT_MS },
    )
    .catch(() => undefined);
}

/** Whether the field holds the value, white space aside. */
export async function verifyBrowserFieldValue(
  page: Page,
  target: BrowserStepTarget,
  expected: string | null = '',
): Promise<boolean> {
  const value = await readBrowserFieldValue(page, target);
  return typeof value === 'string' && oneLine(value) === oneLine(expected);
}

/** Leaves the field, and tells whether its value then holds steady: a page may put the old one back. */
export async function settleBrowserFieldValue(
  page: Page,
  target: BrowserStepTarget,
  expected: string,
  options: { readonly commitKey?: string; readonly timeoutMs?: number } = {},
): Promise<boolean> {
  const field = await firstVisibleSemanticLocator(page, target);
  if (!field) return false;
  const commitKey = options.commitKey?.trim();
  if (commitKey) {
    await field.press(commitKey, { timeout: COMMIT_TIMEOUT_MS }).catch(ignore);
    // A controlled field publishes its value in a task of its own, which must run before it loses the focus.
    await page.waitForTimeout(0);
  }
  await field.press('Tab', { timeout: COMMIT_TIMEOUT_MS }).catch(ignore);

  const deadline = Date.now() + Math.max(SETTLE.leastMs, options.timeoutMs ?? SETTLE.defaultMs);
  let matches = 0;
  while (Date.now() < deadline) {
    matches = (await verifyBrowserFieldValue(page, target, expected)) ? matches + 1 : 0;
    if (matches === SETTLE.steadyReads) return true;
    await page.waitForTimeout(SETTLE.everyMs);
  }
  return false;
}
