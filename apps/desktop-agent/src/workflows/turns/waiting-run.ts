// A run that waits for approval, as a turn of its conversation knows it.
import { isReadByOthers } from '#shared/turns/action-definitions.ts';
import type { PendingTask } from '#shared/turns/execution.ts';
import { isPendingApproval, type WorkflowRun } from '#shared/workflows/run.ts';
import { textForOthers } from '../../planner/text-for-others.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import { resolveStepInputs } from '../runs/bindings.ts';
import type { RunEngine } from '../runs/run-engine.ts';
import { syncTodoWithWorkflowRun, type TodoServices } from '../runs/run-todo.ts';
import { createSkillCalls, type SkillCallTools } from '../runs/skill-calls.ts';
import type { WaitingRun } from '../saved-workflows.ts';

type Services = SkillCallTools & TodoServices & Pick<RuntimeServices, 'agentsAndSkills'>;

/** The last of the runs that waits for approval of its last step. With steps after it, nothing else can stand for it. */
export async function findWaitingRun(
  engine: RunEngine,
  services: Services,
  runIds: readonly string[],
): Promise<WaitingRun | null> {
  for (const runId of runIds.toReversed()) {
    const run = await engine.getWorkflowRun(runId).catch(() => null);
    if (run?.status !== 'needs_approval' || !isPendingApproval(run.pending)) continue;
    const { token: approvalToken } = run.pending;
    const task = await taskOf(run, services);
    return (
      task && {
        task,
        name: run.workflowName,
        async giveUp(why) {
          const how = { ...createSkillCalls(services), [why]: true, approvalToken };
          await syncTodoWithWorkflowRun(services, await engine.resumeWorkflowRun(runId, how));
        },
      }
    );
  }
  return null;
}

async function taskOf(run: WorkflowRun, { agentsAndSkills }: Services): Promise<PendingTask | null> {
  const [open, ...others] = run.stepRuns.filter(
    ({ status }) => status !== 'completed' && status !== 'skipped',
  );
  const step = run.workflow.steps.find(({ id }) => id === open?.id);
  if (!step || step.forEach || others.length > 0) return null;
  const { skills } = await agentsAndSkills.loadSkillRegistry();
  const skill = skills.find(({ id }) => id === step.skillId);
  if (!skill) return null;
  const { action } = skill;
  const inputs = resolveStepInputs(step, skill, run);
  return { ...inputs, ...(isReadByOthers(action) && { content: textForOthers(inputs) }), action };
}
