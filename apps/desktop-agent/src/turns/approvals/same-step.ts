// Whether a step that is put before the person is one that they have seen already, in other words perhaps.
import { isDeepStrictEqual } from 'node:util';

import { textOf } from '#shared/checks.ts';
import type { PendingTask } from '#shared/turns/execution.ts';
import { ownDeedOf } from '#shared/turns/proposal.ts';
import type { Proposal } from './proposal-file.ts';
import type { ProposedStep } from './proposed-step.ts';

/** The same step, followed by what a newer message makes of its task. Both plans of an app make the same call. */
export function goingOnAs(
  { plans, attachments = [] }: Pick<ProposedStep, 'plans' | 'attachments'>,
  step: ProposedStep,
): ProposedStep {
  const { providerPlan, taskPlanContinuation } = plans;
  return {
    ...step,
    ...(attachments.length > 0 && { attachments }),
    plans: {
      ...step.plans,
      ...(step.plans.providerPlan && providerPlan && { providerPlan }),
      ...(taskPlanContinuation && { taskPlanContinuation }),
    },
  };
}

/**
 * Whether the last proposal was this very step on a page. It was bound to one look at that, and has ended by the time
 * that it is planned again.
 */
export function isSamePageAction(last: Proposal | undefined, { plans, subject }: ProposedStep): boolean {
  const { state, note, subject: earlier } = last?.standing ?? {};
  const hasEnded = state === 'expired' || state === 'replaced';
  const isUndecided = state === 'waits' || (hasEnded && !ownDeedOf({ note }));
  return plans.sandboxPlan !== null && isUndecided && isDeepStrictEqual(earlier, subject);
}

/**
 * Whether another request wants the same reading. That harms nobody twice, and whatever else the earlier one was to do
 * with it would be lost.
 */
export function isReadForAnother(earlier: ProposedStep, step: ProposedStep): boolean {
  const isRead = [earlier, step].some(({ plans }) => plans.providerPlan?.seemsToRead);
  return isRead && earlier.command !== step.command;
}

/**
 * Whether both would make the same file. Whoever approved both would get whichever came last, whatever the planner
 * takes the newer one for.
 */
export function isSameNewFile({ permission, subject }: ProposedStep, other: ProposedStep): boolean {
  const { action } = permission;
  const isFile = action === 'create_workspace_file' && other.permission.action === action;
  return isFile && isDeepStrictEqual(subject, other.subject);
}

/** A text as the person sees it. A model that repeats one loses the blanks at its line ends. */
export const seenText = ({ plans }: ProposedStep) =>
  textOf(plans.approvedStep?.parameters.content)
    .replace(/[ \t]+$/gm, '')
    .trim();

/** Whether both are the same task. Copies are told apart by what they hold. */
export function isSameTask(one: PendingTask | null, other: PendingTask | null): boolean {
  return JSON.stringify(one) === JSON.stringify(other);
}
