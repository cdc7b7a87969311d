import type { ResolvedAgent } from '#shared/skills/contract.ts';
import type { AgentTabs } from '../../contracts/skills/agent-document.ts';
import type { AgentCatalogState } from '../../contracts/skills/personal-agents.ts';
import type { TaskResult } from '../../contracts/tasks/task-turn.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

/** Opens the agents of the catalog in tasks of this window, and begins their work there. */
export function createAgentTabs(page: PageParts): AgentTabs {
  const { taskTabs, task, workspace } = page.stores;

  function nameTab(taskId: string, title: string | undefined): void {
    if (!title) return;
    if (task.snapshot().currentTaskId === taskId)
      window.OrvanRenderer.surfaceState('taskHeader').patch('task-title', { children: title });
    taskTabs.open(taskId, title);
    taskTabs.updateSnapshot(taskId, (snapshot) => ({ ...snapshot, title }));
    page.browser.renderOpenBrowserPages();
  }

  async function save(taskId: string): Promise<unknown> {
    const tab = taskTabs.get(taskId);
    return tab?.snapshot && !tab.incognito ? page.history.saveTaskHistory(tab.snapshot) : undefined;
  }

  function runNativeAction({ agent, nativeAction }: ResolvedAgent, taskId: string): Promise<unknown> {
    const { startNewTask } = page.turns;
    switch (nativeAction) {
      case 'mcp_connection':
        return page.connections.beginMcpConnectionTask({ agent, taskId });
      case 'form_assistance':
        return feature('formAssistanceTask').init({ startNewTask })(agent, taskId);
      case 'cookie_controls':
        return feature('cookieControlsTask').init({ startNewTask })(agent, taskId);
      case 'writing_assistant':
        return feature('writingAgentTask').init({ startNewTask })(agent, taskId);
      default:
        throw new Error('This agent requires a desktop update.');
    }
  }

  return {
    get: (taskId) => taskTabs.get(taskId),
    save,
    restore: (taskId) => page.browser.openTaskDocument(taskId),
    setDocument: (taskId, document) => void taskTabs.setAgentDocument(taskId, document),

    async create(agentId, documentFor) {
      const { agents = [] } = window.OrvanRenderer.surfaceState('agents').get(
        'catalog',
      ) as Partial<AgentCatalogState>;
      const title = agents.find(({ id }) => id === agentId)?.name || 'Agent';
      const taskId = page.history.createTaskHistoryId();
      taskTabs.open(taskId, title, { spaceId: workspace.snapshot().activeSpaceId, privateSession: false });
      taskTabs.setAgentDocument(taskId, documentFor(taskId));
      const startedAt = new Date().toISOString();
      const result = unsettled({ ok: false, status: 'needs_input' });
      const placeholder = { id: taskId, title, command: '', revision: 0, messages: [], browserContext: null };
      taskTabs.setSnapshot(taskId, { ...placeholder, startedAt, updatedAt: startedAt, result } as never);
      const saved = save(taskId).catch(() => {});
      await page.browser.openTaskDocument(taskId);
      // Who has begun to type elsewhere goes on there.
      if (document.activeElement === page.stores.view.taskTitle) document.getElementById('command')?.focus();
      await saved;
      return taskId;
    },

    async resolveAgent(id) {
      return window.OrvanApi.json('/api/agents/resolve', { method: 'POST', body: { id } });
    },

    async run(resolved, taskId) {
      const { agent, workflow } = resolved;
      if (!workflow) {
        nameTab(taskId, agent.name);
        return runNativeAction(resolved, taskId);
      }
      nameTab(taskId, workflow.name);
      return page.workflows.runComposedWorkflow(workflow.id, { workflow: { ...workflow, agent }, taskId });
    },

    async showFailure(taskId, message, retry) {
      if (!taskTabs.get(taskId)?.snapshot) return;
      const failed = unsettled({ ok: false, status: 'blocked', assistantMessage: message });
      taskTabs.updateSnapshot(taskId, (snapshot) => ({
        ...snapshot,
        messages: [{ role: 'assistant', text: message }],
        result: failed as never,
      }));
      await save(taskId).catch(() => {});
      if (task.snapshot().currentTaskId === taskId) await page.browser.openTaskDocument(taskId);
      const question = {
        title: 'Agent unavailable',
        detail: message,
        confirmLabel: 'Retry',
        cancelLabel: 'Cancel',
        continuation: { kind: 'agent_document', taskId },
      } as const;
      const owner = page.taskLifecycle.captureTaskInteraction(taskId);
      const { confirmed } = await page.taskQuestions.open(question, owner);
      if (confirmed && taskTabs.get(taskId)) retry();
    },
  };
}

/** The result that a tab holds until its agent has had its first turn. */
function unsettled(result: TaskResult): TaskResult {
  const { ok } = result;
  const execution = {
    ok,
    action: 'agent_document',
    presentation: 'conversation',
    needsUserInput: true,
  } as const;
  return { ...result, execution };
}
