import type { WorkflowDefinition } from '#shared/workflows/definition.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import { hasRecordedSteps } from '../../workflows/contract.ts';
import type { TurnInputs } from '../inputs/turn-inputs.ts';
import type { Turn } from '../run/turn.ts';

export interface MatchedWorkflows {
  /** Its request is the message, word for word: the turn repeats its steps. */
  readonly recorded: WorkflowDefinition | null;
  /** The same, made of skills. */
  readonly composed: WorkflowDefinition | null;
  /** The planner may find that one of these is meant. */
  readonly offered: readonly WorkflowDefinition[];
}

const NONE: MatchedWorkflows = Object.freeze({ recorded: null, composed: null, offered: [] });

/** Looks for a saved workflow that does what the message asks. */
export async function matchWorkflows(
  { privateSession }: Turn,
  { message, activePageContext, threadState }: TurnInputs,
  { savedWorkflows }: Pick<RuntimeServices, 'savedWorkflows'>,
): Promise<MatchedWorkflows> {
  if (privateSession || threadState.pendingTask) return NONE;
  const recorded = await savedWorkflows.findRecordedWorkflow(message);
  if (recorded || activePageContext) return { ...NONE, recorded };
  const composed = await savedWorkflows.findComposedWorkflow(message);
  if (composed) return { ...NONE, composed };
  const workflows = await savedWorkflows.listUserWorkflows();
  return { ...NONE, offered: workflows.filter(hasRecordedSteps) };
}
