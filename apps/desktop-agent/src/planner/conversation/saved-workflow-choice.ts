import { plannerContextFacts } from '#shared/policy/context/planner-context.ts';
import type { ActionName } from '#shared/turns/action-names.ts';
import type { PlannedTurn } from '#shared/turns/plan.ts';
import type { WorkflowDefinition } from '#shared/workflows/definition.ts';
import { requireAIContextPolicy } from '../../hosted/ai/context-budgets.ts';
import type { ProductPolicy } from '../../hosted/policy/product-policy.ts';
import { controlsCurrentPlayer } from '../action-catalog.ts';
import { plannedAction } from '../planned-action.ts';

/** All that the planner learns of a saved workflow: what it is for, never its recording or what it gave. */
export interface SavedWorkflowCandidate {
  readonly id: string;
  readonly command: string;
  readonly action: ActionName | null;
  readonly domain: string | null;
}

export function savedWorkflowCandidates(
  policy: Pick<ProductPolicy, 'getDesktopProductPolicy'>,
  savedWorkflows: readonly WorkflowDefinition[] = [],
): SavedWorkflowCandidate[] {
  const { planner } = requireAIContextPolicy(policy);
  return plannerContextFacts({ savedWorkflows }, planner).savedWorkflows as SavedWorkflowCandidate[];
}

/** The workflow that the planner chose, when the plan is one that a workflow may carry out. */
export function selectedSavedWorkflow(
  planned: PlannedTurn,
  candidates: readonly SavedWorkflowCandidate[],
): SavedWorkflowCandidate | null {
  const { status, missing_fields, request_kind, saved_workflow_id } = planned;
  const isRunnable =
    status === 'ready' &&
    !missing_fields?.length &&
    (request_kind === 'private_data' || request_kind === 'external_action') &&
    // A recording would search or navigate, where the user means what is playing.
    !controlsCurrentPlayer(plannedAction(planned));
  return (isRunnable && candidates.find(({ id }) => id === saved_workflow_id)) || null;
}
