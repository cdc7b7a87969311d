import type { EvidenceCache } from '#shared/turns/execution.ts';
import type { WorkflowDefinition } from '#shared/workflows/definition.ts';
import type { WorkflowReplay } from '#shared/workflows/recording.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import type { TurnInputs } from '../inputs/turn-inputs.ts';
import type { Turn } from '../run/turn.ts';
import { type ReplayBrowser, replayOptions } from './replay-workflow.ts';

/** The workflow behind the last answer, which a follow-up is about. */
export interface FollowedWorkflow {
  readonly workflow: WorkflowDefinition;
  /** Null when its steps could not be repeated. */
  readonly replay: WorkflowReplay | null;
}

/**
 * Repeats the saved workflow that the last answer came from, so that a follow-up is answered from what it finds now.
 */
export async function replayFollowedWorkflow(
  { privateSession }: Turn,
  { activePageContext, threadState: { pendingTask, evidenceCache } }: TurnInputs,
  browser: ReplayBrowser,
  { savedWorkflows }: Pick<RuntimeServices, 'savedWorkflows'>,
): Promise<FollowedWorkflow | null> {
  const workflowId = evidenceCache?.workflowId;
  if (privateSession || activePageContext || pendingTask || !workflowId) return null;
  const workflow = await savedWorkflows.getUserWorkflow(workflowId);
  if (!workflow) return null;
  const replay = await savedWorkflows
    .replayRecordedWorkflow(workflow, replayOptions(workflow, browser))
    .catch(() => null);
  return { workflow, replay };
}

/** What the turn knows of earlier ones. */
export function evidenceForTurn(
  followed: FollowedWorkflow | null,
  { threadState }: TurnInputs,
  { savedWorkflows }: Pick<RuntimeServices, 'savedWorkflows'>,
): EvidenceCache | null {
  if (!followed?.replay) return threadState.evidenceCache;
  return savedWorkflows.evidenceFromRecordedReplay(followed.workflow, followed.replay);
}
