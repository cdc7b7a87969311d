// Brings a page to the outcome of a recording whose steps no longer lead there. Nothing is ever sent.
import type { ElementHandle, Page } from 'playwright-core';

import { isOneOf } from '#shared/checks.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import { runExternalOperation } from '../../execution/external-operation.ts';
import {
  getRequestCancellationSignal,
  throwIfRequestCancelled,
} from '../../execution/request-cancellation.ts';
import type { HostedAI } from '../../hosted/ai/hosted-ai.ts';
import type { BrowserRuntime } from '../../runtime/browser-runtimes.ts';
import { authorizeReadOnlyComputerAction, originOf, refused } from '../computer-use/action-checks.ts';
import {
  type ComputerUseTools,
  isComputerUseEnabled,
  runReadOnlyComputerUse,
} from '../computer-use/read-only.ts';
import { collectCompactBrowserEvidence } from '../execution/compact-evidence.ts';
import { waitForBrowserStepReady } from '../plans/action-contract.ts';
import { browserStepEffect, MAX_BROWSER_PLAN_STEPS } from '../plans/plan-policy.ts';
import { assertBrowserPageUnprotected } from '../safety/page-safety.ts';
import { createReadingBarrier } from '../task/reading-barrier.ts';
import type { ReplayRecovery, ReplayRecoveryRequest } from '../types.ts';
import { PLAN_STEPS, planStepElement } from './plan-steps.ts';

type Tools = ComputerUseTools & { readonly ai: Pick<HostedAI, 'planSandboxedBrowserSteps'> };

/** The first attempt plans on the page's text, the second looks at it. Each falls back on the other way. */
export async function adaptRecordedWorkflowReplay(
  tools: Tools,
  browserRuntime: BrowserRuntime,
  page: Page,
  request: ReplayRecoveryRequest,
): Promise<ReplayRecovery> {
  const ways = [byPlan, bySight];
  let held: string | undefined;
  for (const way of request.attempt === 1 ? ways : ways.toReversed()) {
    const trace: unknown[] = [];
    await way(trace).catch(() => {});
    throwIfRequestCancelled();
    if (held) return { ok: false, trace, held };
    // Whether it was enough is for the replay's own verification to say.
    if (trace.length > 0) return { ok: true, trace };
  }
  return { ok: false, trace: [] };

  async function bySight(trace: unknown[]): Promise<void> {
    if (!isComputerUseEnabled(process.env)) return;
    const { goal, missing, recordedWorkflow, witness } = request;
    const run = await runReadOnlyComputerUse(page, `${goal}\n${missing}`.trim(), {
      tools,
      recordedWorkflow,
      async authorizeAction(proposed, at) {
        const usesKeys = isOneOf(proposed.action.type, ['type', 'keypress']);
        const isRecorded = usesKeys && (await request.recordedText(page.locator(':focus'))) !== null;
        return isRecorded
          ? refused('computer_use_write_blocked')
          : authorizeReadOnlyComputerAction(proposed, at);
      },
      recordAction: witness.recordAction,
      verifyOutcome: async () => ({ ok: true }),
    });
    trace.push(...(run.trace ?? []).filter(({ ok }) => ok));
  }

  async function byPlan(trace: unknown[]): Promise<void> {
    await assertBrowserPageUnprotected(page);
    const origin = originOf(page);
    // While the steps are planned it learns what the page sends by itself.
    const barrier = createReadingBarrier(page);
    let pressed: { readonly name: string; readonly control: ElementHandle | null | undefined } | undefined;
    const isHeld = async () => {
      if (!held && pressed && (await barrier.takeHeld()).length > 0) {
        held = pressed.name;
        // The page may try again by itself, which stays held. What the person presses is theirs.
        if (pressed.control) void barrier.followPresses(pressed.control, () => {});
      }
      return held !== undefined;
    };
    try {
      for (const planned of await planRecovery(tools, page, request)) {
        const run = PLAN_STEPS.get(planned.op);
        if (!run || (planned.op === 'goto' && parseWebUrl(planned.url)?.origin !== origin)) return;
        await waitForBrowserStepReady(page, planned);
        await assertBrowserPageUnprotected(page);
        const element = await planStepElement(page, planned);
        if (originOf(page) !== origin) return;
        const text = planned.op.startsWith('fill_') && element ? await request.recordedText(element) : null;
        const step = text === null ? planned : { ...planned, value: text };
        const noteDone = await request.witness.captureSandboxReplayStep(page, step, element);
        if (step.op.startsWith('fill_')) await barrier.fill(true, [step.value]);
        else if (step.op === 'press' || step.op === 'click_text') {
          const name = step.op === 'press' ? `pressing ${step.key}` : `“${step.text}”`;
          pressed = { name, control: await element?.elementHandle() };
          await barrier.arm('press', request.entered);
        }
        await runExternalOperation({ stage: 'browser_action' }, (signal, renew) =>
          run(step, { browserRuntime, page, signal, renew }),
        );
        await request.comeToRest();
        if (await isHeld()) return;
        trace.push(step);
        await noteDone?.();
        if (await request.isWayFree()) return;
      }
    } finally {
      if (!held) await barrier.awaitPutOff(getRequestCancellationSignal());
      await isHeld();
      await barrier.close();
    }
  }
}

/** The planner's steps up to the first that sends. */
async function planRecovery({ ai, productPolicy }: Tools, page: Page, request: ReplayRecoveryRequest) {
  const { data: plan } = await ai.planSandboxedBrowserSteps({
    command: request.goal,
    recordedWorkflow: request.recordedWorkflow,
    page: { ...(await collectCompactBrowserEvidence(page, productPolicy)), formState: request.formState },
    planningContext: {
      kind: 'recorded_replay',
      failure: `${request.missing} ${request.failure}`.trim().slice(0, 1200),
    },
    allowStateChanges: false,
    preserveCurrentPage: true,
  });
  const steps = plan.steps.slice(0, MAX_BROWSER_PLAN_STEPS);
  const sending = steps.findIndex((step) => browserStepEffect(step, plan.risk) === 'submit');
  return sending < 0 ? steps : steps.slice(0, sending);
}
