// Composed workflows as the work of a turn: one that is saved under the turn's very words, or one put together for it.
import type { ReplyForms } from '#shared/ai/replies/forms.ts';
import { membersOf, textOf, type Unread } from '#shared/checks.ts';
import type { AgentTurnResult, PlanStep } from '#shared/turns/result.ts';
import type { WorkflowDefinition, WorkflowRun, WorkflowStepRun } from '#shared/workflows/contract.ts';
import { redactSensitiveWorkflowOutputs } from '#shared/workflows/redaction.ts';
import { pendingIntegration } from '#shared/workflows/run.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import {
  normalizeWorkflowInputSchema,
  normalizeWorkflowSteps,
  validateWorkflowSteps,
} from '../library/definitions.ts';
import type { RunEngine } from '../runs/run-engine.ts';
import { createSkillCalls, type SkillCallTools } from '../runs/skill-calls.ts';
import type { ComposedTurn, KnownComposedTurn } from '../saved-workflows.ts';

const MOST_STEPS = 12;

type Services = SkillCallTools & Pick<RuntimeServices, 'ai' | 'browserWork'>;

export async function executeKnownComposedWorkflowTurn(
  engine: RunEngine,
  services: Services,
  turn: KnownComposedTurn,
): Promise<AgentTurnResult> {
  const run = await engine.startWorkflowRun(turn.workflow, {}, createSkillCalls(services));
  const result = runResult(run, turn, 'The workflow finished.');
  return { ...result, details: { ...result.details, source: 'exact_workflow' } };
}

/** Runs a workflow that the AI composes for a plan. Null where the plan asks for none, or none can run. */
export async function executeComposedWorkflowTurn(
  engine: RunEngine,
  services: Services,
  turn: ComposedTurn,
): Promise<AgentTurnResult | null> {
  if (turn.planned.workflow_required !== true) return null;
  const { message: request, activeTab } = turn;
  const page = await capturePageContext(services, turn);
  const { skills } = await services.agentsAndSkills.listKnownSkills();
  const reply = await services.ai
    .composeWorkflowWithAI({ request, pageContext: page, skills })
    .catch(() => null);
  const composition = membersOf(reply?.data);
  const workflow = composedWorkflow(composition.workflow, skills);
  if (!workflow) return null;

  const inputs = { ...membersOf(composition.inputs), request, page };
  const run = await engine.startWorkflowRun(workflow, inputs, createSkillCalls(services));
  const announced = textOf(composition.assistant_message);
  const result = runResult(run, turn, announced || 'The composed workflow finished.');
  const { output, message } = result.details.workflowRun;
  const evidenceCache = {
    title: run.workflowName,
    url: activeTab?.url || page?.url || undefined,
    extractedData: output,
    summary: message ?? undefined,
  };
  // The AI wrote its words before anything ran: they must not stand for a failure or a question.
  const assistantMessage = (result.ok && announced) || result.assistantMessage;
  return { ...result, assistantMessage, execution: { ...result.execution, evidenceCache } };
}

async function capturePageContext({ browserAutomation, browserWork }: Services, turn: ComposedTurn) {
  const { browserRuntime, activeBrowserPage, activeTab } = turn;
  const page = activeBrowserPage
    ? browserAutomation.requireBrowserTarget(activeBrowserPage)
    : browserRuntime?.context
        .pages()
        .find((one) => !one.isClosed() && (!activeTab?.url || one.url() === activeTab.url));
  if (!page || !browserWork) return null;
  return turn
    .captureStableBrowserPage(page, () => browserWork.collectInteractivePageContext(page))
    .catch(() => null);
}

type ComposedWorkflow = ReplyForms['composeWorkflowWithAI']['data']['workflow'] &
  Pick<WorkflowDefinition, 'inputs' | 'confirmation'>;

/**
 * The workflow that the AI has composed. Of what it wrote only the steps and inputs count: their risks, and
 * so the approvals, come from the skills.
 */
function composedWorkflow(value: unknown, skills: readonly object[]): WorkflowDefinition | null {
  const { id, name, steps: written, inputs, confirmation } = membersOf(value as Unread<ComposedWorkflow>);
  const steps = normalizeWorkflowSteps(written);
  if (!id || steps.length === 0 || steps.length > MOST_STEPS) return null;
  const { message, timing } = membersOf(confirmation);
  try {
    validateWorkflowSteps(
      steps,
      skills.map((skill) => ({ id: textOf(membersOf(skill).id) })),
    );
    return {
      id: textOf(id),
      name: textOf(name),
      steps,
      inputs: normalizeWorkflowInputSchema(inputs),
      ...(confirmation
        ? { confirmation: { message: textOf(message), ...(timing === 'before_step' && { timing }) } }
        : {}),
    };
  } catch {
    return null;
  }
}

const PLAN_STATUS: Record<WorkflowStepRun['status'], PlanStep['status']> = {
  pending: 'pending',
  running: 'in_progress',
  needs_input: 'in_progress',
  completed: 'done',
  skipped: 'done',
  failed: 'blocked',
};

/** A run as the result of a turn. That is kept in the task history, so it is made of the redacted run. */
export function runResult(live: WorkflowRun, turn: { message: string; startedAt: string }, fallback: string) {
  const run = redactSensitiveWorkflowOutputs(live);
  const ok = run.status === 'completed';
  const needsUserInput = run.status === 'needs_input' || run.status === 'needs_approval';
  const message = run.message || fallback;
  return {
    ok,
    mode: 'agent_turn',
    status: ok ? 'completed' : needsUserInput ? 'needs_input' : 'blocked',
    startedAt: turn.startedAt,
    finishedAt: new Date().toISOString(),
    assistantMessage: message,
    planSteps: run.workflow.steps.map(({ id, name, skillId, forEach }, place) => ({
      title: name || id,
      detail: forEach ? `Run for each item from ${forEach}.` : `Run ${skillId}.`,
      status: PLAN_STATUS[run.stepRuns[place]?.status ?? 'pending'],
    })),
    // To send the request again would start a second run beside the one that waits.
    ...(!needsUserInput && { executableCommand: turn.message }),
    execution: {
      ok,
      action: 'composed_workflow',
      status: run.status,
      workflowRunId: run.id,
      workflow: run.workflow,
      output: run.output,
      extractedData: run.output,
      needsUserInput,
      pendingIntegration: pendingIntegration(run),
      reason: run.pending?.type ?? run.failure?.reason ?? null,
      supportCode: run.failure?.supportCode ?? undefined,
      message,
    },
    details: { composedWorkflow: true, workflowRun: run },
  } satisfies AgentTurnResult;
}
