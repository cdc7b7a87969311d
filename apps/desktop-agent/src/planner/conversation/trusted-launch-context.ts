import { isFilledText, type JsonRecord, listOf, matches, membersOf, textOf } from '#shared/checks.ts';
import type { TrustedLaunchContext } from '../../turns/core/types.ts';

/** Where the catalogs' own records come from. Each may fail, and finds nothing then. */
export interface LaunchCatalogs {
  /** A workflow of the user, of the community or of the catalog. */
  getCatalogWorkflow(id: string): Promise<unknown>;
  /** Installs the agent if need be. */
  resolveAgent(id: string): Promise<unknown>;
}

const WORKFLOW_ID = /^default\.[a-z0-9-]+$/;
const AGENT_ID = /^orvanta\.[a-z0-9][a-z0-9._-]*$/;
const AGENT_REVISION = /^[a-f0-9]{64}$/;

/**
 * A page may name a workflow of the catalog to start with. What the turn then does is fixed here and worded by the
 * catalog, so that no page can put words in its place.
 */
export async function resolveTrustedLaunchContext(
  value: unknown,
  catalogs: LaunchCatalogs,
): Promise<TrustedLaunchContext | null> {
  const launch = membersOf(value);
  const workflowId = textOf(launch.id || launch.workflowId).trim();
  const isLaunch = textOf(launch.type).trim() === 'catalog_workflow' || Boolean(launch.route);
  if (!isLaunch || !WORKFLOW_ID.test(workflowId)) return null;

  const workflow = membersOf(await findWorkflow(workflowId, launch, catalogs).catch(() => null));
  const { risk, launchMode, steps, command } = workflow;
  const isResearch = risk === 'read_only' && launchMode === 'agent' && listOf(steps).length === 0;
  if (!isResearch || !isFilledText(command)) return null;
  return Object.freeze({
    type: 'catalog_workflow',
    workflowId,
    capability: 'direct_answer.research',
    instruction: command.trim(),
  });
}

async function findWorkflow(workflowId: string, launch: JsonRecord, catalogs: LaunchCatalogs) {
  const agentId = textOf(launch.agentId).trim();
  const agentRevision = textOf(launch.agentRevision).trim();
  if (!agentId && !agentRevision) return catalogs.getCatalogWorkflow(workflowId);
  if (!matches(agentId, AGENT_ID) || !matches(agentRevision, AGENT_REVISION)) return null;

  const { agent, workflow } = membersOf(await catalogs.resolveAgent(agentId));
  const entrypoint = membersOf(membersOf(agent).entrypoint);
  const found = membersOf(workflow);
  const isRequested =
    entrypoint.type === 'workflow' &&
    entrypoint.workflowId === workflowId &&
    found.id === workflowId &&
    found.agentId === agentId &&
    found.agentRevision === agentRevision;
  return isRequested ? found : null;
}
