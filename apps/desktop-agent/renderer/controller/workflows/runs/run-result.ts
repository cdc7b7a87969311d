// What a task shows of a run: its result, and the card that asks for its approval.
import { isRecord, type JsonRecord, listOf, membersOf } from '#shared/checks.ts';
import type { PlanStep } from '#shared/turns/result.ts';
import type { PendingApproval, ReviewRow, WorkflowRun, WorkflowStepRun } from '#shared/workflows/contract.ts';
import { inputLabel } from '#shared/workflows/input-labels.ts';
import { pendingIntegration } from '#shared/workflows/run.ts';
import type {
  ApprovalValues,
  InlineApprovalOptions,
} from '../../../contracts/tasks/conversation/task-inline-approval.ts';
import type { TaskResult } from '../../../contracts/tasks/task-turn.ts';
import type { SinceAsked } from '../../../contracts/workflows/operations.ts';
import { calendarInviteEditFields } from '../../../page/utilities/invitation-fields.ts';
import { plainAnswer } from '../../../page/voice/plain-answer.ts';

const RESULT_STATUS = {
  pending: 'working',
  running: 'working',
  needs_input: 'needs_input',
  needs_approval: 'needs_input',
  completed: 'completed',
  failed: 'blocked',
} as const;

const STEP_STATUS = {
  pending: 'pending',
  running: 'in_progress',
  needs_input: 'pending',
  completed: 'done',
  skipped: 'blocked',
  failed: 'blocked',
} as const;

const SINCE: Readonly<Record<SinceAsked, string>> = {
  proposal:
    'This was asked before, and waits beside the newer one above. Approve both only if you want both; Cancel gives this one up.',
  answer: 'This is as it was before your last message.',
  press: 'Not approved yet: your last message might have changed this. It is as it was before.',
  failure: 'Not approved yet: a message of yours may change this, and has not been answered.',
};

export const isWaiting = ({ status }: WorkflowRun) => RESULT_STATUS[status] === 'needs_input';
export const hasEnded = ({ status }: WorkflowRun) => status === 'completed' || status === 'failed';
export const runMessage = ({ message, workflowName, status }: WorkflowRun) =>
  message || `${workflowName} is ${status}.`;

export function workflowRunTaskResult(run: WorkflowRun): TaskResult {
  const { id, workflowId, todoId, status, pending } = run;
  // A no is a good end.
  const isRefused = run.failure?.reason === 'approval_refused';
  const ok = status === 'completed' || isRefused;
  const needsLogin = pending?.type === 'google_calendar_login_required';
  const access = pending && 'googleAccess' in pending ? pending.googleAccess : null;
  const failure = status === 'failed' ? 'workflow_execution_failed' : null;
  const end = isRefused ? 'proposal_refused' : failure;
  return {
    ok,
    mode: 'agent_turn',
    status: isRefused ? 'completed' : RESULT_STATUS[status],
    assistantMessage: runMessage(run),
    planSteps: run.stepRuns.map((stepRun) => planStep(stepRun, run)),
    execution: {
      ok,
      action: 'composed_workflow',
      workflowRunId: id,
      workflowId,
      todoId,
      ...(run.failure?.outcomeUnknown && { outcomeUnknown: true }),
      reason: isWaiting(run) ? pending?.type || 'workflow_input_required' : end,
      pendingIntegration: pendingIntegration(run),
      needsLogin,
      needsUserInput: needsLogin,
      loginService: needsLogin ? 'Google Calendar' : (access?.service ?? null),
      run,
    },
  };
}

function planStep(
  { name, skillId, message, error, status, effect }: WorkflowStepRun,
  { failure }: WorkflowRun,
): PlanStep {
  const isUnconfirmed = status === 'failed' && effect !== 'read' && failure?.outcomeUnknown;
  return {
    title: name || skillId || 'Automation step',
    detail: plainAnswer(message || error || (status === 'skipped' ? 'Skipped' : 'Ready')),
    status: STEP_STATUS[status],
    ...(isUnconfirmed && { isUnconfirmed }),
  };
}

/** The result of a run that could not be started or continued. */
export function failedRunResult(message: string): TaskResult {
  const detail = message || 'Automation execution failed.';
  return {
    ok: false,
    mode: 'agent_turn',
    status: 'blocked',
    assistantMessage: detail,
    planSteps: [{ title: 'Run automation', detail, status: 'blocked' }],
    execution: { ok: false, action: 'composed_workflow', reason: 'workflow_execution_failed' },
  };
}

const stepNames = ({ steps }: Pick<PendingApproval, 'steps'>): string =>
  steps.flatMap(({ name }) => name?.trim() || []).join(' and ');

/**
 * What the steps do, by the names of their skills. The AI that may have named the automation and its steps
 * has no say in that.
 */
export const deedsOf = ({ steps }: Pick<PendingApproval, 'steps'>): string =>
  [...new Set(steps.flatMap(({ skillName }) => skillName || []))].join(', ') || stepNames({ steps });

/**
 * The card that asks for approval of a step. An invitation can also be corrected, or sent from another account. All but
 * a yes end the card as not approved.
 */
export function approvalCard(
  run: WorkflowRun,
  { confirmation, steps, review, draft: changed = {} }: PendingApproval,
  ways: {
    onEdit(inputs: JsonRecord): void;
    onDraft(inputs: JsonRecord): void;
    onAlternate(): void;
    onRefuse(): void;
    onReply(text: string): Promise<boolean>;
    onShownAgain(): void;
  },
): InlineApprovalOptions {
  const names = stepNames({ steps }) || 'This automation';
  const inviting = run.stepRuns.find(
    ({ id, approvalPreparation }) => approvalPreparation && steps.some((step) => step.id === id),
  );
  const { draft, accountEmail } = inviting?.approvalPreparation?.calendarApiPlan ?? {};
  const stepInputs = run.workflow.steps.find(({ id }) => id === inviting?.id)?.inputs;
  return {
    title: confirmation?.title || deedsOf({ steps }) || `Approve ${run.workflowName}`,
    detail:
      confirmation?.message ||
      `${names} will change external accounts. Approve these actions for this run only.`,
    review: review ?? workflowApprovalReview(run),
    confirmLabel: confirmation?.confirmLabel || 'Approve',
    tone: confirmation?.tone,
    onRefuse: ways.onRefuse,
    onReply: ways.onReply,
    onShownAgain: ways.onShownAgain,
    ...(isRecord(draft) && {
      editFields: calendarInviteEditFields(draft, stepInputs),
      onEdit: ways.onEdit,
      onDraft: ways.onDraft,
      ...(Object.keys(changed).length > 0 && { draft: changed as ApprovalValues }),
    }),
    ...(Boolean(accountEmail) && { alternateLabel: 'Change Google account', onAlternate: ways.onAlternate }),
  };
}

/** The card as it comes again: whoever has asked for a change meanwhile must not take it for the changed one. */
export function shownAgain(card: InlineApprovalOptions, since: SinceAsked): InlineApprovalOptions {
  return {
    ...card,
    detail: `${SINCE[since]} ${card.detail}`,
    isBelowAnswer: true,
    ...(since === 'failure' && { confirmLabel: `${card.confirmLabel} unchanged` }),
  };
}

/** The inputs that the run has been given, as the user knows them. */
function workflowApprovalReview({ workflow, inputs }: WorkflowRun): ReviewRow[] {
  return Object.entries(workflow.inputs?.properties ?? {}).flatMap(([name, schema]) => {
    const value = inWords(inputs[name], listOf(membersOf(schema).options).map(membersOf));
    return value ? [{ label: inputLabel(name, schema), value }] : [];
  });
}

function inWords(value: unknown, options: readonly JsonRecord[]): string {
  if (!Array.isArray(value)) return isRecord(value) ? JSON.stringify(value) : String(value ?? '');
  const labelOf = (item: unknown) => options.find((option) => String(option.value) === String(item))?.label;
  return value.map((item) => labelOf(item) || inWords(item, [])).join(', ');
}
