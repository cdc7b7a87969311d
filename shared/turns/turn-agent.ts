import { membersOf, pick } from '../checks.ts';
import type { TaskExecution } from './execution.ts';

/** Whom a turn is for: the user's own agent, as it was saved or as it is being drafted, or one of the catalog. */
export interface TurnAgent {
  readonly personalAgentId?: string | null;
  readonly personalAgentRevision?: number | null;
  readonly personalAgentDraftId?: string | null;
  /** The agent or automation of the catalog that the task was launched with. */
  readonly launchedId?: string | null;
}

interface Ended {
  readonly ok?: boolean;
  readonly execution?: Partial<TaskExecution> | null;
}

const AGENT_IDS = ['personalAgentId', 'personalAgentDraftId', 'launchedId'] as const;
const AGENT_DETAILS = ['agentId', 'agentName', 'agentBrief'] as const;

export const namesAgent = (named: TurnAgent | null | undefined): boolean =>
  Boolean(named?.personalAgentId || named?.personalAgentDraftId || named?.launchedId);

/**
 * The result with the agent that was asked. A turn that failed or was stopped names nobody, but its conversation is
 * still one with that agent, and shows it as the task did until then.
 */
export function withTurnAgent<Result extends Ended>(
  result: Result,
  agent: TurnAgent,
  earlier?: unknown,
): Result {
  if (!namesAgent(agent) || namesAgent(result.execution)) return result;
  const { personalAgentId = null, personalAgentRevision, personalAgentDraftId = null, launchedId } = agent;
  const known = membersOf(earlier);
  const isKnown = AGENT_IDS.every((id) => (known[id] ?? null) === (agent[id] ?? null));
  const execution = {
    ok: result.ok === true,
    presentation: 'conversation',
    ...(isKnown && pick(known, AGENT_DETAILS)),
    ...result.execution,
    personalAgentId,
    personalAgentRevision: personalAgentRevision ?? undefined,
    personalAgentDraftId,
    ...(launchedId && { launchedId }),
  };
  return { ...result, execution };
}

/**
 * What came of a step outside any turn, with the agent that had proposed it: the conversation goes on with that one.
 */
export function withEarlierAgent<Execution extends Partial<TaskExecution>>(
  execution: Execution,
  earlier: unknown,
): Execution {
  const asked = membersOf(earlier);
  if (!namesAgent(asked) || namesAgent(execution)) return execution;
  return { ...execution, ...pick(asked, [...AGENT_IDS, 'personalAgentRevision', ...AGENT_DETAILS]) };
}
