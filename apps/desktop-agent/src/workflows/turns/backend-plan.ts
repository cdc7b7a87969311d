// Runs the browser steps that the hosted planner wrote for a turn, and tells what came of them.

import { isOneOf } from '#shared/checks.ts';
import type { WorkflowRecoveryPolicy } from '#shared/policy/document/workflows.ts';
import { actionFrom } from '#shared/turns/action-names.ts';
import type { PendingTask, TaskExecution } from '#shared/turns/execution.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import type { AgentTurnResult, PlanStep } from '#shared/turns/result.ts';
import type { BrowserAutomation } from '../../browser/contract.ts';
import type { ProductPolicy } from '../../hosted/policy/product-policy.ts';
import { incompleteResearchMessage } from '../../turns/answers/research-observations.ts';
import { pendingTaskForExecution } from '../../turns/results/waiting-task.ts';
import type { BackendPlanTurn } from '../saved-workflows.ts';

export interface BackendPlanTools {
  readonly browserAutomation: Pick<BrowserAutomation, 'runProvidedSandboxPlan'>;
  readonly productPolicy: Pick<ProductPolicy, 'getDesktopProductPolicy'>;
}

/** Runs the browser plan that the service has for a workflow. Null when there is nothing to run. */
export async function executeBackendWorkflowPlan(
  { browserAutomation, productPolicy }: BackendPlanTools,
  turn: BackendPlanTurn,
): Promise<AgentTurnResult | null> {
  const { browserRuntime, message, backendPlan, browserPage, taskContext } = turn;
  const { plan, startDecision, missingFields = [] } = backendPlan;
  // Choices that are still open don't keep the plan from looking at a site that is known.
  const mayStart = startDecision ? startDecision !== 'ask' : missingFields.length === 0;
  if (!mayStart) return question(turn);
  if (!browserRuntime || !plan?.steps.length) return null;

  const run = await browserAutomation.runProvidedSandboxPlan(browserRuntime, message, plan, {
    browserPage,
    taskContext,
  });
  if (!run.ok && run.reason === 'iterative_research_incomplete') return researchRetry(turn, run);
  if (run.ok && turn.requiresConnectedProviderCompletion && run.researchResults) return halfDone(turn, run);
  const recovery = productPolicy.getDesktopProductPolicy()?.workflowRecovery;
  if (recovery && shouldOfferWorkflowRecording(run, recovery)) return recordingOffer(turn, run, recovery);
  return outcome(turn, run);
}

function question(turn: BackendPlanTurn): AgentTurnResult {
  const { clarificationQuestion, missingFields = [] } = turn.backendPlan;
  const asked =
    clarificationQuestion || 'The workflow needs updated planning before it can continue. Please try again.';
  return result(turn, {
    assistantMessage: asked,
    pendingTask: { ...browserTask(turn), missingFields },
    missingFields: [...missingFields],
    planSteps: [row('Collect required details', asked, 'in_progress')],
  });
}

function researchRetry(turn: BackendPlanTurn, run: TaskExecution): AgentTurnResult {
  const answers = run.researchResults ?? [];
  const total = turn.backendPlan.plan?.research_queries?.length || answers.length;
  return waiting(turn, run, incompleteResearchMessage(answers, total, run.message), {
    pendingTask: { ...intendedTask(turn), iterativeResearchRetry: true },
    planSteps: [
      row(
        'Collect research answers',
        `${answers.length} of ${total} observed; verification incomplete`,
        'blocked',
      ),
      row('Retry research', run.message || 'One answer needs another attempt.', 'in_progress'),
    ],
    details: { failedExecution: run },
  });
}

/** The result when the research is done, but not what the task changes in a connected app. */
function halfDone(turn: BackendPlanTurn, run: TaskExecution): AgentTurnResult {
  const message = paragraphs(
    run.message,
    'The browser research is complete. The connected-app change is still pending, and no document has been created or updated.',
  );
  return waiting(turn, { ...run, ok: false, reason: 'composite_task_partial' }, message, {
    pendingTask: { ...intendedTask(turn), connectedProviderContinuation: true },
    planSteps: [
      row(
        'Complete browser research',
        `Combined answer verified across ${run.researchResults?.length} questions`,
        'done',
      ),
      row('Complete connected-app change', 'The requested document change is still pending.', 'in_progress'),
    ],
    details: { partialExecution: true },
  });
}

const NEVER_RECORDED: readonly Reason[] = [
  'permission_required',
  'browser_login_required',
  'iterative_research_incomplete',
];

function shouldOfferWorkflowRecording(run: TaskExecution, policy: WorkflowRecoveryPolicy): boolean {
  // Who shows the steps again after something may have been sent would send it twice.
  if (!policy.enabled || run.ok || run.needsUserInput || run.outcomeUnknown) return false;
  if (isOneOf(run.reason, NEVER_RECORDED) || isOneOf<unknown, string>(run.reason, policy.excludedReasons))
    return false;
  if (!/^https?:\/\//i.test(run.url ?? '')) return false;
  return !policy.requireFailedTrace || Boolean(run.trace?.some(({ ok }) => ok === false));
}

function recordingOffer(
  turn: BackendPlanTurn,
  run: TaskExecution,
  policy: WorkflowRecoveryPolicy,
): AgentTurnResult {
  const { intent } = turn.backendPlan;
  const offer = { ...run, reason: 'workflow_recording_required', preserveCurrentPage: true } as const;
  return waiting(turn, offer, paragraphs(run.message, policy.guidance), {
    pendingTask: {
      action: 'user_steps',
      originalCommand: turn.message,
      suggestedAction: actionFrom(intent),
      recordWorkflow: true,
    },
    missingFields: ['workflow_recording'],
    planSteps: [
      row(planTitle(turn, 'Run candidate plan'), run.message || 'Execution failed.', 'blocked'),
      row(policy.recordTitle, policy.recordDetail, 'in_progress'),
    ],
    details: { failedExecution: run },
  });
}

function outcome(turn: BackendPlanTurn, run: TaskExecution): AgentTurnResult {
  const { plan, workflow, model, assistantMessage } = turn.backendPlan;
  const waits = run.needsUserInput === true;
  const stepStatus = waits ? 'pending' : run.ok ? 'done' : 'blocked';
  return result(turn, {
    ok: run.ok || waits,
    status: waits ? 'needs_input' : run.ok ? 'completed' : 'blocked',
    assistantMessage: run.message || assistantMessage,
    pendingTask: pendingTaskForExecution(run, {
      ...browserTask(turn),
      ...(run.url && { url_or_query: run.url }),
    }),
    planSteps: plan?.steps.map(({ purpose, op }, place) =>
      row(place === 0 ? planTitle(turn, 'Run backend plan') : `Step ${place + 1}`, purpose || op, stepStatus),
    ),
    executableCommand: turn.message,
    execution: run,
    details: { workflowId: workflow?.id ?? null, workflowVersion: workflow?.version ?? null, model },
  });
}

function waiting(turn: BackendPlanTurn, run: TaskExecution, message: string, rest: Partial<AgentTurnResult>) {
  const executableCommand = turn.message;
  const execution = { ...run, needsUserInput: true, executableCommand, message };
  return result(turn, { assistantMessage: message, executableCommand, execution, ...rest });
}

function result(
  { startedAt, backendPlan }: BackendPlanTurn,
  members: Partial<AgentTurnResult>,
): AgentTurnResult {
  const { source, intent, domain } = backendPlan;
  return {
    ok: true,
    mode: 'agent_turn',
    status: 'needs_input',
    startedAt,
    finishedAt: new Date().toISOString(),
    ...members,
    details: { source, intent, domain, ...members.details },
  };
}

function browserTask({ message, backendPlan: { plan } }: BackendPlanTurn): PendingTask {
  return {
    action: 'sandboxed_browser_steps',
    originalCommand: message,
    description: plan?.goal || message,
    url_or_query: plan?.page_url || null,
  };
}

function intendedTask({ message, backendPlan }: BackendPlanTurn): PendingTask {
  return { action: actionFrom(backendPlan.intent), originalCommand: message };
}

function planTitle({ backendPlan }: BackendPlanTurn, otherwise: string): string {
  return backendPlan.source === 'verified_workflow' ? 'Run verified workflow' : otherwise;
}

const row = (title: string, detail: string, status: PlanStep['status']): PlanStep => ({
  title,
  detail,
  status,
});

function paragraphs(...texts: (string | undefined)[]): string {
  return texts.flatMap((text) => text?.trim() || []).join('\n\n');
}
