import type { AgentTurnResult } from '#shared/turns/result.ts';
import type { WorkflowDefinition } from '#shared/workflows/definition.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import type { PreparedTurn } from '../run/prepare-turn.ts';
import { replayWorkflow } from '../workflows/replay-workflow.ts';

/** Repeats the workflow that the planner chose, unless the user changed it since it was offered. */
export async function replayOfferedWorkflow(
  { inputs, browser, workflows }: PreparedTurn,
  services: Pick<RuntimeServices, 'savedWorkflows'>,
  id: string,
  onReplay: () => void,
): Promise<AgentTurnResult | null> {
  const offered = workflows.offered.find((workflow) => workflow.id === id);
  const current = await services.savedWorkflows.getUserWorkflow(id);
  if (!offered || !current || isChanged(offered, current)) return null;
  onReplay();
  return replayWorkflow(current, inputs.startedAt, browser, services);
}

function isChanged(one: WorkflowDefinition, other: WorkflowDefinition): boolean {
  return (
    one.updatedAt !== other.updatedAt || JSON.stringify(one.recording) !== JSON.stringify(other.recording)
  );
}
