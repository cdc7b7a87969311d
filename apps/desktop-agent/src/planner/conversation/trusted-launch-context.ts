import {
  isFilledText,
  listOf,
  matches,
  membersOf,
  textOf,
  type Unread,
  type UnreadMembers,
} from '#shared/checks.ts';
import type { ResolvedAgent } from '#shared/skills/contract.ts';
import type { LaunchContext } from '#shared/turns/request.ts';
import type { WorkflowDefinition } from '#shared/workflows/definition.ts';
import type { PersonalAgent } from '../../skills/contract.ts';
import type { TrustedLaunchContext } from '../../turns/core/types.ts';

/** Where the catalogs' own records come from. Each may fail, and finds nothing then. */
export interface LaunchCatalogs {
  /** A workflow of the user, of the community or of the catalog. */
  getCatalogWorkflow(id: string): Promise<WorkflowDefinition | null>;
  /** Installs the agent if need be. */
  resolveAgent(id: string): Promise<ResolvedAgent>;
}

const WORKFLOW_ID = /^default\.[a-z0-9-]+$/;
const AGENT_ID = /^orvanta\.[a-z0-9][a-z0-9._-]*$/;
const AGENT_REVISION = /^[a-f0-9]{64}$/;

/**
 * The task of the catalog that a page starts a turn with. The page only names it. What the turn then does is fixed
 * here and worded by the catalog, so that no page can put words in its place.
 */
export async function resolveTrustedLaunchContext(
  value: unknown,
  catalogs: LaunchCatalogs,
): Promise<TrustedLaunchContext | null> {
  const launch = membersOf(value as Unread<LaunchContext>);
  const workflowId = textOf(launch.id || launch.workflowId).trim();
  const isLaunch = textOf(launch.type).trim() === 'catalog_workflow' || Boolean(launch.route);
  if (!isLaunch || !WORKFLOW_ID.test(workflowId)) return null;

  const workflow = await findWorkflow(workflowId, launch, catalogs).catch(() => null);
  const { risk, launchMode, steps, command } = membersOf(workflow);
  const isResearch = risk === 'read_only' && launchMode === 'agent' && listOf(steps).length === 0;
  if (!isResearch || !isFilledText(command)) return null;
  return Object.freeze({
    type: 'catalog_workflow',
    workflowId,
    capability: 'direct_answer.research',
    instruction: command.trim(),
  });
}

/**
 * What a task was launched with, as the catalog words it by now: the conversation shows only a name. Null while it
 * cannot be read.
 */
export async function resolveLaunchedAgent(
  id: string,
  catalogs: LaunchCatalogs,
): Promise<PersonalAgent | null> {
  const isAgent = AGENT_ID.test(id);
  if (!isAgent && !WORKFLOW_ID.test(id)) return null;
  const found = await (isAgent ? catalogs.resolveAgent(id) : catalogs.getCatalogWorkflow(id)).catch(
    () => null,
  );
  const { agent, workflow } = isAgent ? membersOf(found) : { agent: found, workflow: found };
  const { risk, command } = membersOf(workflow);
  if (!isFilledText(command)) return null;
  const { name, description, facts } = membersOf(agent);
  return {
    id,
    source: isAgent ? 'catalog' : 'automation',
    revision: 0,
    profile: {
      name: textOf(name).slice(0, 160),
      description: textOf(description).slice(0, 500),
      // What changes something is done when it is launched, and not once more with a later message.
      instructions: risk === 'read_only' ? command.trim() : '',
      boundaries: '',
    },
    capabilities: listOf(facts).map(textOf),
  };
}

async function findWorkflow(
  workflowId: string,
  launch: UnreadMembers<LaunchContext>,
  catalogs: LaunchCatalogs,
) {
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
