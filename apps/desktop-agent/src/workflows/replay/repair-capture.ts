import type { ElementHandle, Page } from 'playwright-core';

import { isObservationAction } from '#shared/browser/computer-action.ts';
import type { RecordedStep } from '#shared/workflows/recording.ts';
import type { BrowserPlanAction, RecoveryWitness } from '../../browser/contract.ts';
import { describeForRepair, elementActedOn } from './elements.in-page.ts';
import { ENTER } from './typed-steps.ts';

type Captured = 'click' | 'fill' | 'press';

const PLAN_OPERATIONS: Readonly<Record<string, Captured | 'ignored'>> = {
  click_text: 'click',
  fill_label: 'fill',
  fill_placeholder: 'fill',
  press: 'press',
  wait: 'ignored',
  extract_text: 'ignored',
  bring_ui_to_front: 'ignored',
} satisfies Partial<Record<BrowserPlanAction, Captured | 'ignored'>>;

type AfterAction = (() => Promise<void>) | undefined;

interface RepairCapture extends RecoveryWitness {
  /** Null when they can't be replayed. */
  steps(): RecordedStep[] | null;
  /** The texts that were typed into fields, and `ENTER` where it was pressed. */
  readonly typed: readonly string[];
}

/**
 * Turns what a recovery does into recorded steps, so that later replays need no AI. One action that can't be said
 * with a selector, or that touches a secret, makes the whole repair unusable. It never hinders the recovery.
 */
export function createReplayRepairCapture(): RepairCapture {
  const steps: RecordedStep[] = [];
  const typed: string[] = [];
  let isReusable = true;

  function giveUp(): undefined {
    isReusable = false;
  }

  async function capture(
    page: Page,
    action: Captured,
    find: () => Promise<ElementHandle | null | undefined>,
  ): Promise<AfterAction> {
    const element = await find().catch(giveUp);
    const target = await element?.evaluate(describeForRepair, action === 'fill').catch(giveUp);
    await element?.dispose().catch(() => {});
    if (!target?.selector) return giveUp();
    const field = page.locator(target.selector).first();
    return async () => {
      const value = action === 'fill' ? await field.inputValue({ timeout: 1000 }).catch(giveUp) : undefined;
      steps.push({ action, ...target, value, key: action === 'press' ? 'Enter' : undefined });
    };
  }

  /** Also notes what was typed where no step can be made of it. */
  const noting = (text: string | undefined, noteStep: AfterAction) => async () => {
    if (text !== undefined) typed.push(text);
    await noteStep?.();
  };

  const isEnter = (keys: readonly (string | undefined)[]) =>
    keys.length === 1 && keys[0]?.toLowerCase() === 'enter';

  return {
    typed,
    steps: () => (isReusable && steps.length > 0 ? structuredClone(steps) : null),

    async recordAction(page, action) {
      if (isObservationAction(action) && action.type !== 'scroll') return undefined;
      const at = action.type === 'click' ? { x: action.x, y: action.y } : null;
      const find = async () => (await page.evaluateHandle(elementActedOn, at)).asElement();
      if (action.type === 'click') return capture(page, 'click', find);
      if (action.type === 'type') return noting(action.text, await capture(page, 'fill', find));
      return action.type === 'keypress' && isEnter(action.keys)
        ? noting(ENTER, await capture(page, 'press', find))
        : giveUp();
    },

    async captureSandboxReplayStep(page, { op, key, value }, element) {
      const action = PLAN_OPERATIONS[op];
      if (action === 'ignored') return undefined;
      if (!action || (action === 'press' && !isEnter([key]))) return giveUp();
      const noteStep = await capture(page, action, async () => element?.elementHandle({ timeout: 1000 }));
      return noting(action === 'press' ? ENTER : value, noteStep);
    },
  };
}
