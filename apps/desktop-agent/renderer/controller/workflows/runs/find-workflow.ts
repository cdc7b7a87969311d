// The definition that a launch runs. It is read afresh each time: the library is edited in another document.
import { draftIdOf } from '#shared/workflows/contract.ts';
import type { ApiGlobal } from '../../../contracts/globals/api.ts';
import type { LaunchedWorkflow } from '../../../contracts/workflows/operations.ts';

const NOT_VERIFIED = 'Agent definition could not be verified. Reopen the agent and try again.';

/** A draft, the workflow of an agent, or one of the library; else what the caller knows of it. */
export async function findWorkflow(
  api: Pick<ApiGlobal, 'json'>,
  id: string,
  known?: LaunchedWorkflow,
): Promise<LaunchedWorkflow | null> {
  const draftId = draftIdOf(id);
  if (draftId)
    return (await api.json('/api/workflows/author/draft', { method: 'POST', body: { draftId } })).workflow;

  const [library, catalog] = await Promise.all([
    api.json('/api/workflows', { cache: 'no-store' }).catch(() => null),
    api.json('/api/agents').catch(() => null),
  ]);
  const listed = library?.groups.flatMap(({ workflows }) => workflows).find((one) => one.id === id);
  const agentId = listed?.agentId ?? catalog?.agents.find((agent) => startsWith(agent, id))?.id;
  if (!agentId) return listed ?? known ?? null;

  const { agent, workflow } = await api.json('/api/agents/resolve', {
    method: 'POST',
    body: { id: agentId },
  });
  const isSame =
    agent.id === agentId && startsWith(agent, id) && workflow?.id === id && workflow.agentId === agentId;
  if (!isSame || !workflow.agentRevision) throw new Error(NOT_VERIFIED);
  return { ...workflow, agent };
}

function startsWith(
  { entrypoint }: { entrypoint?: { type: string; workflowId?: string } },
  workflowId: string,
) {
  return entrypoint?.type === 'workflow' && entrypoint.workflowId === workflowId;
}
