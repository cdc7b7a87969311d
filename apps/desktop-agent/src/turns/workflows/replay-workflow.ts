import { errorMessage, failureFacts } from '#shared/coded-error.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import type { WorkflowDefinition } from '#shared/workflows/definition.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import type { ReplayOptions } from '../../workflows/contract.ts';
import type { TurnBrowser } from '../browser/turn-browser.ts';

const NOT_COMPLETED = 'The saved workflow could not complete safely. Review the workflow before retrying.';

export type ReplayBrowser = Pick<TurnBrowser, 'acquireBrowserPageLock' | 'activeBrowserPage'>;

/** Where a workflow is repeated: on the page beside the conversation if that is at its site, and else away from it. */
export function replayOptions(
  { recording }: WorkflowDefinition,
  { acquireBrowserPageLock, activeBrowserPage: page }: ReplayBrowser,
): ReplayOptions {
  const isAtSite = URL.parse(page?.url() ?? '')?.origin === URL.parse(recording?.startUrl ?? '')?.origin;
  return { acquireBrowserPageLock, page: isAtSite ? page : null, isInUse: true };
}

/**
 * Repeats the recorded steps of a workflow as the whole answer of a turn. A replay that fails may have done a part of
 * the work, so the turn ends there: nobody else tries.
 */
export async function replayWorkflow(
  workflow: WorkflowDefinition,
  startedAt: string,
  browser: ReplayBrowser,
  { savedWorkflows }: Pick<RuntimeServices, 'savedWorkflows'>,
): Promise<AgentTurnResult> {
  const begin = performance.now();
  try {
    const replay = await savedWorkflows.replayRecordedWorkflow(workflow, replayOptions(workflow, browser));
    const totalMs = Math.round(performance.now() - begin);
    return savedWorkflows.recordedWorkflowTaskResult(workflow, replay, { startedAt, totalMs });
  } catch (error) {
    return failedReplay(workflow, startedAt, error);
  }
}

function failedReplay(
  { id: workflowId }: WorkflowDefinition,
  startedAt: string,
  error: unknown,
): AgentTurnResult {
  return {
    ok: false,
    mode: 'agent_turn',
    status: 'blocked',
    startedAt,
    finishedAt: new Date().toISOString(),
    pendingTask: null,
    assistantMessage: errorMessage(error) || NOT_COMPLETED,
    execution: {
      ok: false,
      action: 'recorded_workflow_replay',
      reason: 'saved_workflow_replay_failed',
      retryable: failureFacts(error).retryable !== false,
      workflowId,
    },
  };
}
