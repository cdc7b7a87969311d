import type { TaskExecution } from './execution.ts';

/** The user's own agent that a turn is for, as it was saved or as it is being drafted. */
export interface TurnAgent {
  readonly personalAgentId?: string | null;
  readonly personalAgentRevision?: number | null;
  readonly personalAgentDraftId?: string | null;
}

interface Ended {
  readonly ok?: boolean;
  readonly execution?: Partial<TaskExecution> | null;
}

export const namesAgent = (named: TurnAgent | null | undefined): boolean =>
  Boolean(named?.personalAgentId || named?.personalAgentDraftId);

/** A turn that failed or was stopped names nobody. Its conversation is still one with the agent that was asked. */
export function withTurnAgent<Result extends Ended>(result: Result, agent: TurnAgent): Result {
  if (!namesAgent(agent) || namesAgent(result.execution)) return result;
  const { personalAgentId = null, personalAgentRevision, personalAgentDraftId = null } = agent;
  const execution = {
    ok: result.ok === true,
    presentation: 'conversation',
    ...result.execution,
    personalAgentId,
    personalAgentRevision: personalAgentRevision ?? undefined,
    personalAgentDraftId,
  };
  return { ...result, execution };
}
