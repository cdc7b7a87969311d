import type { AgentTurnResult } from '#shared/turns/result.ts';
import { webHost } from '#shared/web/web-url.ts';
import { browserTaskContext } from '../../planner/website/browser-task-context.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import type { PreparedTurn } from '../run/prepare-turn.ts';
import { runBackendPlan } from './backend-plan.ts';

/** Whether the hosted planner may know the steps that the user would have to show. */
export function mayKnowSteps({ inputs, replayed, followed }: PreparedTurn, result: AgentTurnResult): boolean {
  const isTaken = replayed || followed || inputs.activePageContext || inputs.threadState.pendingTask;
  const lacksSteps =
    result.execution?.reason === 'workflow_recording_required' && result.pendingTask?.action === 'user_steps';
  return !isTaken && lacksSteps;
}

export function runBackendFallback(
  prepared: PreparedTurn,
  local: AgentTurnResult,
  services: RuntimeServices,
): Promise<AgentTurnResult | null> {
  const { message, conversationMessages, activeBrowserUrl } = prepared.inputs;
  return runBackendPlan(prepared, services, {
    message,
    domain: webHost(activeBrowserUrl),
    activeUrl: activeBrowserUrl,
    taskContext: browserTaskContext(services.productPolicy, message, conversationMessages),
    pageUrl: ({ plan }) => plan?.page_url || activeBrowserUrl,
    requiresConnectedProviderCompletion: local.details?.data?.goal?.effect === 'state_change',
  });
}
