import { textOf } from '#shared/checks.ts';
import type { TodoRecord } from '#shared/home/contract.ts';
import { reportAfter } from '#shared/home/todo-outcome.ts';
import type { TodoOperations } from '../../contracts/home/operations.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

/** Joins the work queue to the tasks that work on it. */
export function createTodoOperations(page: PageParts): TodoOperations {
  const { taskTabs, workspace } = page.stores;
  const todos = feature('todos');

  async function openTasksPage(): Promise<void> {
    page.overlays.closeToolbarPopovers();
    page.taskView.rememberViewportPosition();
    void todos.refresh();
    if (!(await page.navigation.enterExclusiveWorkspaceSurface())) return;
    workspace.update({ todoQueueCollapsed: false, primaryNavigation: 'tasks' });
    // It is no tab, so the address of the one that was left would be said of it.
    page.browser.showDocument('', 'Tasks');
    document.getElementById('todo-input')?.focus();
  }

  async function run({ id, title, workflowRunId }: TodoRecord): Promise<unknown> {
    if (workflowRunId) return page.workflows.viewWorkflowRun(workflowRunId, { retry: true, resume: true });
    return page.turns.startNewTask(title, '', { todoId: id });
  }

  async function view(todo: TodoRecord): Promise<unknown> {
    const { status, workflowRunId, taskHistoryId: taskId } = todo;
    // The conversation that did it, or is at it, also asks what it waits for. Another one would ask that again.
    const isThere =
      status !== 'failed' &&
      (await hasConversation(taskId)) &&
      // The conversation sends back here for that.
      !(await isInterrupted(workflowRunId));
    if (workflowRunId && !isThere)
      return page.workflows.viewWorkflowRun(workflowRunId, { resume: status === 'needs_input' });
    // Whoever looks at a to-do has not asked for it to be worked on.
    if (!taskId) return;
    return page.browser.openTaskDocument(taskId, { historyEntry: true });
  }

  /** Whether a conversation is there. It may have been deleted since. */
  async function hasConversation(taskId: string | null | undefined): Promise<boolean> {
    if (!taskId || taskTabs.get(taskId)?.snapshot) return Boolean(taskId);
    const entry = window.OrvanApi.json(`/api/task-history/${encodeURIComponent(taskId)}`);
    return entry.then(
      () => true,
      () => false,
    );
  }

  async function isInterrupted(runId: string | null | undefined): Promise<boolean> {
    if (!runId) return false;
    const stored = window.OrvanApi.json(`/api/workflow-runs/${encodeURIComponent(runId)}`, {
      cache: 'no-store',
    });
    return stored.then(
      ({ interrupted }) => interrupted === true,
      () => false,
    );
  }

  async function startTask(): Promise<void> {
    page.overlays.closeToolbarPopovers();
    if (await page.navigation.handleHomeNavigation()) page.stores.view.startInput?.focus();
  }

  /** The to-do that a conversation works on. It does so until that is done, however many turns it takes. */
  async function openTodoOf(taskId: string): Promise<string | undefined> {
    const { todos } = await window.OrvanApi.json('/api/todos');
    return todos.find((todo) => todo.taskHistoryId === taskId && todo.status !== 'done')?.id;
  }

  todos.configure({
    run,
    view,
    openTasksPage,
    startTask,
    finishDictation(field) {
      if (page.voiceInput.isBusyFor(field)) return false;
      page.voiceInput.stop({ discard: true });
      return true;
    },
  });
  feature('toolbarSearch').configure({
    onSubmit: (text) => (text ? page.turns.startNewTask(text) : startTask()),
  });
  page.documents.onRoute(({ route }) => route === 'activity' && feature('auditLog').show());
  if (!page.document.isInternal) {
    const refresh = () => void todos.refresh();
    const stop = window.orvanBrowser?.onTodosChanged?.(refresh);
    if (stop) page.lifetime.add(stop);
    refresh();
  }

  return Object.freeze<TodoOperations>({
    openTasksPage,
    async taskBegan(taskId, todoId) {
      const id = todoId || (await openTodoOf(taskId));
      if (id) await todos.report(id, 'running', { taskHistoryId: taskId });
    },
    async taskEnded(taskId, result) {
      const id = textOf(result.execution?.todoId) || (await openTodoOf(taskId));
      const { status, error } = reportAfter(result);
      if (id) await todos.report(id, status, { taskHistoryId: taskId, error });
    },
  });
}
