// What each operation of a fixed plan does on its page.
import type { Locator, Page } from 'playwright-core';

import type { BrowserPlanStep } from '#shared/browser/plan.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import type { BrowserRuntime } from '../../runtime/browser-runtimes.ts';
import {
  browserStepTarget,
  firstVisibleSemanticLocator,
  pressBrowserKey,
  verifyBrowserFieldValue,
} from '../plans/action-contract.ts';
import type { RemoteBrowserPlanAction } from '../plans/plan-policy.ts';
import { pauseUnlessCancelled } from '../safety/bounded-read.ts';
import { openAddress } from './task-pages.ts';

export interface StepStage {
  readonly browserRuntime: BrowserRuntime;
  readonly page: Page;
  readonly signal: AbortSignal;
  /** Tells that a long step still moves. */
  readonly renew: () => void;
}

/** What a step has done and checked itself. */
export interface StepDone {
  readonly confirmed: string;
}

/** Gives the text that it has read, or a `StepDone`. */
export type RunPlanStep = (step: BrowserPlanStep, stage: StepStage) => Promise<unknown>;

/** The error when a step's element is not there, or not only once. Nothing was sent to the page. */
export class TargetMissing extends Error {}

/** A step that stopped before it changed anything, and says why in words for the user. */
export class StepRefused extends Error {
  readonly code: string;
  /** Whether the same request may simply be made again. */
  readonly retryable: boolean;

  constructor(code: string, message: string, { retryable = true } = {}) {
    super(message);
    this.code = code;
    this.retryable = retryable;
  }
}

const INPUT_TIMEOUT_MS = 8000;
const LONGEST_TEXT = 20_000;

const fill: RunPlanStep = async (step, { page, signal }) => {
  const target = browserStepTarget(step);
  const field = await firstVisibleSemanticLocator(page, target);
  if (!field) throw new TargetMissing();
  await field.fill(step.value ?? '', { timeout: INPUT_TIMEOUT_MS, signal });
  if (!(await verifyBrowserFieldValue(page, target, step.value)))
    throw new Error('The field did not keep its value.');
};

/** The element that a step acts on. A key without a target goes to the focused one. */
export async function planStepElement(page: Page, step: BrowserPlanStep): Promise<Locator | null> {
  const { op, text = '' } = step;
  const only = async (match: Locator) => ((await match.count()) === 1 ? match : null);
  if (op !== 'click_text') {
    const named = await firstVisibleSemanticLocator(page, browserStepTarget(step));
    return named ?? (op === 'press' ? only(page.locator(':focus')) : null);
  }
  const named = { name: text, exact: true };
  const control = page.getByRole('button', named).or(page.getByRole('link', named));
  return only(
    ((await control.count()) > 0 ? control : page.getByText(text, named)).filter({ visible: true }),
  );
}

/** The documents bring these. */
type OfDocuments = 'fill_candidate_field' | 'upload_saved_resume';

/**
 * The operations of plans. A plan with one that neither these nor an app's own steps know is refused before its first
 * step.
 */
export const PLAN_STEPS: ReadonlyMap<string, RunPlanStep> = new Map(
  Object.entries({
    fill_label: fill,
    fill_placeholder: fill,

    async goto({ url }, { browserRuntime, page }) {
      const address = parseWebUrl(url);
      if (!address) throw new TargetMissing();
      await openAddress(browserRuntime, page, address);
    },

    async click_text(step, { page, signal }) {
      const match = await planStepElement(page, step);
      if (!match) throw new TargetMissing();
      await match.click({ timeout: INPUT_TIMEOUT_MS, signal });
    },

    press: (step, { page }) => pressBrowserKey(page, step.key ?? '', browserStepTarget(step)),

    wait: ({ milliseconds = 1000 }, { signal }) => pauseUnlessCancelled(milliseconds, signal),

    async extract_text({ selector }, { page }) {
      const element = await firstVisibleSemanticLocator(
        page,
        browserStepTarget({ selector: selector || 'body' }),
      );
      if (!element) throw new TargetMissing();
      return (await element.innerText({ timeout: INPUT_TIMEOUT_MS })).trim().slice(0, LONGEST_TEXT);
    },

    // The task stands beside its page all the while.
    bring_ui_to_front: async () => {},
  } satisfies Record<Exclude<RemoteBrowserPlanAction, OfDocuments>, RunPlanStep>),
);
