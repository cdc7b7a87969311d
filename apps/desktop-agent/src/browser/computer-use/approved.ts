// Computer use that changes something. A preparing run does what can be undone and stops at the first action with
// consequences; once the user has approved that action, an approved run carries out exactly it.
import type { Page } from 'playwright-core';

import type { ComputerUseBoundary } from '#shared/browser/computer-action.ts';
import type { SandboxBrowserPlan } from '#shared/browser/plan.ts';
import type { BrowserJournalEntry } from '#shared/browser/task.ts';
import { isFilledText } from '#shared/checks.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { currentExecution } from '../../execution/scope.ts';
import { type BrowserTaskParams, browserStepEffect } from '../plans/plan-policy.ts';
import { quotedName } from '../task/commitment.ts';
import { originOf } from './action-checks.ts';
import { createApprovedActionGuard, type ReviewComputerAction } from './approval-guard.ts';
import type { ComputerTurnResponse, RequestComputerTurn } from './loop.ts';
import {
  BROWSER_STEPS,
  type ComputerRunOptions,
  type ComputerUseExecution,
  createComputerUseTransport,
  isComputerUseEnabled,
  runReadOnlyComputerUse,
} from './read-only.ts';

export interface ApprovedRunOptions
  extends Pick<ComputerRunOptions, 'tools' | 'onProgress' | 'verifyOutcome' | 'onError' | 'request'> {
  readonly review?: ReviewComputerAction;
  readonly preparationOnly?: boolean;
}

export function approvedComputerUseEligible(params: BrowserTaskParams, env = process.env): boolean {
  const plan = params.approvedSandboxPlan;
  return (
    isComputerUseEnabled(env) &&
    params.approvedStateChange === true &&
    plan?.action === BROWSER_STEPS &&
    isFilledText(plan.goal) &&
    typeof plan.page_url === 'string' &&
    !(params.preparation || params.contractKey)
  );
}

/** Gives the run's result, or a request for approval when a preparing run has reached its boundary. */
export async function runApprovedComputerUse(
  page: Page,
  plan: SandboxBrowserPlan,
  { review, preparationOnly = false, ...options }: ApprovedRunOptions,
): Promise<ComputerUseExecution> {
  const origin = URL.parse(plan.page_url)?.origin;
  const isEligible = approvedComputerUseEligible({ approvedStateChange: true, approvedSandboxPlan: plan });
  if (!isEligible || origin !== originOf(page)) {
    const message = 'The page is no longer the one that was approved, so nothing was done.';
    return { ok: false, action: BROWSER_STEPS, reason: 'computer_use_approval_scope', message, trace: [] };
  }

  const { ai } = options.tools;
  const { goal, taskFacts: browserSkill, computerBoundary: boundary } = plan;
  const capability = preparationOnly ? 'browser.computer.prepare' : 'browser.computer.approved';
  let reached: ComputerUseBoundary | undefined;
  const authorize = createApprovedActionGuard({
    goal,
    origin,
    review: review ?? ((input) => ai.requestAIOperation('reviewComputerAction', { ...input, browserSkill })),
    preparationOnly,
    boundary,
    onBoundary(found) {
      reached = found;
    },
  });
  const result = await runReadOnlyComputerUse(page, goal, {
    ...options,
    browserSkill,
    sourceMaterial: plan.sourceMaterial,
    recordedWorkflow: plan.recordedWorkflow,
    approvedExecution: true,
    verificationGoal: plan.verificationGoal,
    retryUnverified: preparationOnly,
    request: boundary ? replayOf(boundary) : (options.request ?? createComputerUseTransport(ai, capability)),
    async authorizeAction(proposed) {
      const permission = await authorize(proposed);
      // Whoever stops from here on is told that it may have happened.
      if (permission.allowed && permission.effect === 'write' && !preparationOnly) {
        currentExecution()?.attemptMutation();
      }
      return permission;
    },
  });
  return reached ? approvalRequest(result, plan, reached) : result;
}

/** Repeats the approved actions in the model's stead, which has no say in what the user approved. */
function replayOf({ action, actions = [action], summary }: ComputerUseBoundary): RequestComputerTurn {
  return async ({ input }): Promise<ComputerTurnResponse> =>
    'task' in input
      ? { turnId: 'approved-boundary', calls: [{ id: 'approved-boundary-action', actions }] }
      : { answer: `Executed the approved action: ${summary}` };
}

function approvalRequest(
  result: ComputerUseExecution,
  plan: SandboxBrowserPlan,
  computerBoundary: ComputerUseBoundary,
): ComputerUseExecution {
  const { url, stateHash: scope, summary: label } = computerBoundary;
  const risk = 'state_change';
  // What was prepared is no failure, whether or not it wrote.
  const { outcomeUnknown: _unknown, retryable: _retryable, ...prepared } = result;
  return {
    ...prepared,
    ok: false,
    reason: 'permission_required',
    needsUserInput: true,
    permission: { action: BROWSER_STEPS, risk, domain: new URL(url).hostname, scope, label },
    subject: { what: describe(computerBoundary), where: new URL(url).host, toWhom: [] },
    approvalPreview: { kind: 'page_action', summary: label, fields: computerBoundary.values },
    sandboxPlan: {
      ok: true,
      source: 'computer_use_boundary',
      data: { ...plan, page_url: url, computerBoundary, risk, requires_confirmation: true },
    },
    message: `Ready for review. ${label}`,
  };
}

/** Says what a step does. The label is the model's, or holds what it types. */
function describe({ action, actions, control }: ComputerUseBoundary): string {
  const where = control ? quotedName(control) : 'the page';
  if (actions) return `Type into ${where}`;
  if (action.type === 'keypress') return `Press the keys ${action.keys.join(' + ')}`;
  return action.type === 'drag' ? `Drag ${where}` : `Press ${control ? where : 'a place on the page'}`;
}

export interface PreparedSteps extends Pick<ComputerRunOptions, 'tools' | 'onProgress'> {
  readonly page: Page;
  readonly params: BrowserTaskParams;
  readonly command: string;
  /** The plan that ran, and what came of its steps. */
  readonly sandboxPlan: NonNullable<TaskExecution['sandboxPlan']>;
  readonly trace: readonly BrowserJournalEntry[];
}

/** Goes on by mouse and keyboard from a plan that was cut before its sending step. Null where that is not in order. */
export async function continueBrowserPreparation(
  { page, params, command, sandboxPlan, trace, ...options }: PreparedSteps,
  env = process.env,
): Promise<(ComputerUseExecution & { readonly preparedPlan: PreparedSteps['sandboxPlan'] }) | null> {
  const wantsChange = params.action === BROWSER_STEPS && params.enforcedRisk === 'state_change';
  const isBound =
    params.approvedStateChange || params.contractKey || params.preparation || params.applicationFill;
  const isPrepared =
    sandboxPlan.data?.final_submit_blocked === true &&
    trace.length > 0 &&
    trace.every((step) => step.ok && browserStepEffect(step) !== 'submit');
  if (!isComputerUseEnabled(env) || !wantsChange || isBound || !isPrepared) return null;

  const plan: SandboxBrowserPlan = {
    action: BROWSER_STEPS,
    goal: params.sandbox_goal || command,
    verificationGoal: command,
    page_url: page.url(),
    risk: 'form_fill',
    steps: [],
  };
  const result = await runApprovedComputerUse(page, plan, { ...options, preparationOnly: true });
  return { ...result, preparedPlan: sandboxPlan, trace: [...trace, ...(result.trace ?? [])] };
}
