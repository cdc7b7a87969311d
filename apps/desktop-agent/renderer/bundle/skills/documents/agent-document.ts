import { membersOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { createSequence } from '#shared/sequence.ts';
import type { ResolvedAgent } from '#shared/skills/contract.ts';
import { actionFrom } from '#shared/turns/action-names.ts';
import { agentDocumentUrl, parseAgentDocumentUrl } from '#shared/web/agent-document-url.ts';
import type {
  AgentDocumentFeature,
  AgentDocumentRecord,
  AgentTabs,
} from '../../../contracts/skills/agent-document.ts';

type Launcher = Pick<AgentDocumentFeature, 'open'> &
  Partial<Pick<AgentDocumentFeature, 'activate' | 'isBeginning'>>;

const TAB_TAKEN = 'This agent tab is unavailable.';
const UNAVAILABLE = 'This agent is unavailable.';
const INTERRUPTED = 'Opening this agent was interrupted. Retry to continue.';

/** Agents of the catalog as documents with an address, each in a task's tab. */
export function createAgentDocument(): AgentDocumentFeature {
  let launcher: Launcher | undefined;
  return {
    url: agentDocumentUrl,
    parseUrl: parseAgentDocumentUrl,
    configure(page) {
      launcher = 'open' in page ? page : createAgentDocumentLauncher(page);
    },
    open: async (url) => (await launcher?.open(url)) ?? false,
    activate: async (taskId, options) => launcher?.activate?.(taskId, options),
    isBeginning: (taskId) => launcher?.isBeginning?.(taskId) ?? false,
  };
}

export function createAgentDocumentLauncher(tabs: AgentTabs): Required<Launcher> {
  const starting = new Set<string>();
  const inTurn = createSequence();

  const documentOf = (taskId: string) => tabs.get(taskId)?.agentDocument as AgentDocumentRecord | undefined;

  async function open(url: string): Promise<boolean> {
    const address = parseAgentDocumentUrl(url);
    if (!address) throw new Error('The agent destination is invalid.');
    const { agentId } = address;
    const taskId = address.taskId ? await restore(agentId, address.taskId) : await create(agentId);
    if (!taskId) return false;
    void activate(taskId);
    return true;
  }

  async function restore(agentId: string, taskId: string): Promise<string> {
    const isOthers = () => documentOf(taskId)?.agentId !== agentId;
    if (tabs.get(taskId) && isOthers()) throw new Error(TAB_TAKEN);
    await tabs.restore(taskId);
    if (isOthers()) throw new Error(TAB_TAKEN);
    return taskId;
  }

  function create(agentId: string): Promise<string> {
    return inTurn(() =>
      tabs.create(agentId, (taskId) => ({
        agentId,
        taskId,
        url: agentDocumentUrl(agentId, taskId),
        started: false,
      })),
    );
  }

  async function activate(taskId: string, { retry = false } = {}): Promise<void> {
    const document = documentOf(taskId);
    if (!document || starting.has(taskId)) return;
    if (document.started && !isBeforeFirstTurn(taskId)) return;
    if (!document.started && document.error && !retry) return;
    starting.add(taskId);
    try {
      if (document.started) throw new Error(INTERRUPTED);
      await start(taskId, document);
    } catch (failure) {
      if (documentOf(taskId) !== document) return;
      const error = errorMessage(failure) || UNAVAILABLE;
      tabs.setDocument(taskId, { ...document, started: false, error });
      await tabs.save(taskId).catch(() => {});
      // The retry that is offered now must be able to start it.
      starting.delete(taskId);
      void tabs.showFailure(taskId, error, () => activate(taskId, { retry: true }));
    } finally {
      starting.delete(taskId);
    }
  }

  function isBeginning(taskId: string): boolean {
    const document = documentOf(taskId);
    return document !== undefined && !document.error && isBeforeFirstTurn(taskId);
  }

  /**
   * Whether an agent has yet to have its first turn. One that was started has been interrupted then: the task
   * was left, or its window reloaded.
   */
  function isBeforeFirstTurn(taskId: string): boolean {
    const snapshot = tabs.get(taskId)?.snapshot;
    return (
      actionFrom(membersOf(snapshot?.result?.execution).action) === 'agent_document' && !snapshot?.lastTurnId
    );
  }

  async function start(taskId: string, document: AgentDocumentRecord): Promise<void> {
    const isCurrent = () => documentOf(taskId) === document;
    if (document.error) tabs.setDocument(taskId, { ...document, error: undefined });
    const resolved = await tabs.resolveAgent(document.agentId);
    if (!isUsable(resolved, document.agentId)) throw new Error(UNAVAILABLE);
    if (!isCurrent()) return;
    tabs.setDocument(taskId, { ...document, started: true });
    await tabs.save(taskId);
    if (isCurrent()) await tabs.run(resolved, taskId);
  }

  return { open, activate, isBeginning };
}

/** Whether an agent can be begun: the runtime must have prepared what it says it is begun with. */
function isUsable({ agent, workflow, nativeAction }: ResolvedAgent, agentId: string): boolean {
  const { entrypoint } = agent;
  if (agent.id !== agentId || !entrypoint) return false;
  return entrypoint.type === 'workflow'
    ? Boolean(workflow?.id) && workflow?.id === entrypoint.workflowId
    : Boolean(entrypoint.action) && entrypoint.action === nativeAction;
}
