import { membersOf, textOf } from '#shared/checks.ts';
import { maskTypedSecrets } from '#shared/secrets/typed-secrets.ts';
import type { TaskPlanStep } from '#shared/tasks/task-plan.ts';
import { referencedTaskPlanStepIds } from '#shared/tasks/task-plan-references.ts';
import type { ProposalStanding, ProposalState } from '#shared/turns/proposal.ts';
import { executionFailure, unknownExecutionOutcome } from '../../execution/failure.ts';
import { actionDefinition } from '../../planner/action-catalog.ts';
import { taskPlanProgress } from '../core/steps/run-task-plan.ts';
import type { ProposedStep } from './proposed-step.ts';

const LONGEST_NAME = 80;

type Told = Pick<ProposalStanding, 'hasEarlierSteps'> & { readonly step: ProposedStep | null };

const NOTES: Readonly<Record<Exclude<ProposalState, 'waits'>, (proposal: Told) => string>> = {
  runs: () => 'Approved. It is being done.',
  done: () => 'Approved.',
  failed: () => 'Approved, but it was not completed.',
  refused: (proposal) => [refusedNote(proposal), leftOutNote(proposal)].filter(Boolean).join(' '),
  replaced: () => 'A newer proposal has taken the place of this one, which was not carried out.',
  expired: () => 'This review has expired. Retry the request to review a fresh proposal.',
  unknown: () => executionFailure(unknownExecutionOutcome()).assistantMessage,
};

function refusedNote({ step, hasEarlierSteps }: Told): string {
  if (hasEarlierSteps) return 'Discarded. What you approved before stays done.';
  switch (step?.permission.action) {
    case 'sandboxed_browser_steps':
      return 'Discarded. This was not sent. What was filled in or put into a basket is still there.';
    case 'send_calendar_invite':
      return 'Invitation discarded. Nothing was sent.';
    default:
      return 'Proposal discarded. No changes were made.';
  }
}

/** The task ends with the no, and its card has named only the one step. */
function leftOutNote({ step }: Told): string {
  const continuation = step?.plans.taskPlanContinuation;
  const { taskPlan: { steps } = { steps: [] }, outputs = {} } = taskPlanProgress(continuation) ?? {};
  const { id: refused } = membersOf(continuation?.pendingStep);
  // An answer is told with the end of the task, unless it was only written for another step.
  const isUntold = ({ id, capability }: TaskPlanStep) =>
    capability === 'direct_answer' && !steps.some(({ dependsOn }) => dependsOn.includes(id));
  const left = steps.filter((one) => one.id !== refused && (!(one.id in outputs) || isUntold(one)));
  if (left.length === 0) return '';
  return `The rest of this task was not done either: ${left.map(nameOf).join(', ')}. Ask again for what you still want.`;
}

function nameOf({ capability, input }: TaskPlanStep): string {
  const { path, title, subject, description } = input;
  const isPlain = (text: string) => text !== '' && referencedTaskPlanStepIds(text).length === 0;
  const about = maskTypedSecrets([path, title, subject, description].map(textOf).find(isPlain) ?? '');
  const what = capability === 'direct_answer' ? '' : (actionDefinition(capability)?.title ?? '');
  const shortened = about.length > LONGEST_NAME ? `${about.slice(0, LONGEST_NAME)}…` : about;
  return [what, shortened && `“${shortened}”`].filter(Boolean).join(' ');
}

/** What the person reads in place of the buttons. */
export function proposalNote(state: ProposalState, proposal: Told): string | null {
  return state === 'waits' ? null : NOTES[state](proposal);
}
