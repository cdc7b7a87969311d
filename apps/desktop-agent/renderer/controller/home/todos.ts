import type { ReportedTodoStatus, TodoRecord } from '#shared/home/contract.ts';
import type { TodoOperations } from '../../contracts/home/operations.ts';
import type { TaskResult } from '../../contracts/tasks/task-turn.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

/** Joins the work queue to the tasks that work on it. */
export function createTodoOperations(page: PageParts): TodoOperations {
  const { task, workspace } = page.stores;
  const todos = feature('todos');

  function letGo(todoId: string): void {
    if (task.snapshot().currentTodoId === todoId) task.patch({ currentTodoId: null });
  }

  function leaveTasksPage(): void {
    workspace.update({ todoQueueCollapsed: true, primaryNavigation: '' });
  }

  async function openTasksPage(): Promise<void> {
    page.overlays.closeToolbarPopovers();
    void todos.refresh();
    if (!(await page.navigation.enterExclusiveWorkspaceSurface())) return;
    workspace.update({ todoQueueCollapsed: false, primaryNavigation: 'tasks' });
    document.getElementById('todo-input')?.focus();
  }

  async function run({ id, title, status, workflowRunId }: TodoRecord): Promise<unknown> {
    if (workflowRunId) {
      return page.workflows.viewWorkflowRun(workflowRunId, {
        retry: status === 'failed',
        resume: status === 'needs_input',
      });
    }
    return page.turns.startNewTask(title, '', { todoId: id });
  }

  async function view(todo: TodoRecord): Promise<unknown> {
    const { id, status, workflowRunId, taskHistoryId } = todo;
    // What has been done stands in the conversation that did it.
    if (workflowRunId && !(status === 'done' && taskHistoryId))
      return page.workflows.viewWorkflowRun(workflowRunId, { resume: status === 'needs_input' });
    if (!taskHistoryId) return run(todo);
    leaveTasksPage();
    await page.browser.openTaskDocument(taskHistoryId, { historyEntry: true });
    const isWaiting = status === 'needs_input' && task.snapshot().currentTaskId === taskHistoryId;
    return isWaiting && task.patch({ currentTodoId: id });
  }

  async function startTask(): Promise<void> {
    page.overlays.closeToolbarPopovers();
    if (await page.turns.resetSession()) page.stores.view.startInput?.focus();
  }

  todos.configure({
    run,
    view,
    tickedOff: letGo,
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
  if (!page.document.isInternal) void todos.refresh();

  return Object.freeze<TodoOperations>({
    openTasksPage,
    updateExecutionState: todos.report,
    async syncOwnedFromResult(result, todoId, taskHistoryId) {
      const status = statusOf(result);
      const error = status === 'failed' ? result.assistantMessage || result.error : undefined;
      const todo = await todos.report(todoId, status, { taskHistoryId, error }).catch(() => null);
      if (status !== 'needs_input') letGo(todoId);
      return todo;
    },
  });
}

function statusOf({ ok, status }: TaskResult): ReportedTodoStatus {
  if (status === 'needs_input') return 'needs_input';
  return ok === false || status === 'blocked' || status === 'failed' ? 'failed' : 'done';
}
