import { textOf } from '#shared/checks.ts';
import type { ReportedTodoStatus, TodoRecord } from '#shared/home/contract.ts';
import { isUserStoppedResult } from '#shared/tasks/stopped-result.ts';
import type { TodoOperations } from '../../contracts/home/operations.ts';
import type { TaskResult } from '../../contracts/tasks/task-turn.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

/** Joins the work queue to the tasks that work on it. */
export function createTodoOperations(page: PageParts): TodoOperations {
  const { tabs, workspace } = page.stores;
  const todos = feature('todos');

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

  async function run({ id, title, workflowRunId }: TodoRecord): Promise<unknown> {
    if (workflowRunId) return page.workflows.viewWorkflowRun(workflowRunId, { retry: true, resume: true });
    return page.turns.startNewTask(title, '', { todoId: id });
  }

  async function view(todo: TodoRecord): Promise<unknown> {
    const { status, workflowRunId, taskHistoryId } = todo;
    // What has been done, or waits for an answer, stands in the conversation that did it.
    const isThere = (status === 'done' || status === 'needs_input') && (await hasConversation(taskHistoryId));
    if (workflowRunId && !isThere)
      return page.workflows.viewWorkflowRun(workflowRunId, { resume: status === 'needs_input' });
    // Whoever looks at a to-do has not asked for it to be worked on.
    if (!taskHistoryId) return;
    leaveTasksPage();
    return page.browser.openTaskDocument(taskHistoryId, { historyEntry: true });
  }

  /** It may have been deleted since. */
  async function hasConversation(taskId: string | null | undefined): Promise<boolean> {
    if (!taskId || tabs.get(taskId)?.snapshot) return Boolean(taskId);
    const entry = window.OrvanApi.json(`/api/task-history/${encodeURIComponent(taskId)}`);
    return entry.then(
      () => true,
      () => false,
    );
  }

  async function startTask(): Promise<void> {
    page.overlays.closeToolbarPopovers();
    if (await page.navigation.handleHomeNavigation()) page.stores.view.startInput?.focus();
  }

  /** The to-dos that were open when their conversation was asked something more, as they stood then. */
  const followUps = new Map<string, Promise<FollowUp | undefined>>();

  async function reportOn(
    taskId: string,
    status: ReportedTodoStatus,
    { todoId, error }: { readonly todoId?: string; readonly error?: string | null | undefined } = {},
  ): Promise<void> {
    const id = todoId || (await openTodoOf(taskId))?.id;
    if (id) await todos.report(id, status, { taskHistoryId: taskId, error: error ?? undefined });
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
  if (!page.document.isInternal) void todos.refresh();

  return Object.freeze<TodoOperations>({
    openTasksPage,
    async taskBegan(taskId, { todoId, message }) {
      const followUp = todoId ? undefined : openTodoOf(taskId).then((todo) => todo && { todo, message });
      if (followUp) followUps.set(taskId, followUp);
      const id = todoId || (await followUp)?.todo.id;
      if (id) await reportOn(taskId, 'running', { todoId: id });
    },
    async taskEnded(taskId, result) {
      const followUp = await followUps.get(taskId)?.catch(() => undefined);
      followUps.delete(taskId);
      if (followUp && isAside(followUp, result)) {
        const { id, status, error } = followUp.todo;
        // An automation that was called off has said itself how its to-do stands.
        if ((await openTodoOf(taskId))?.status !== 'running') return;
        const isRefused = result.details?.data?.refuses_pending === true;
        // It may have asked for more than what was refused.
        const waits = status === 'needs_input' && (!isRefused || feature('proposals').isWaiting(taskId));
        const before = status === 'failed' || waits ? status : 'pending';
        return reportOn(taskId, before, { todoId: id, error });
      }
      const status = statusOf(result);
      const error = status === 'failed' ? result.assistantMessage || result.error : undefined;
      await reportOn(taskId, status, { todoId: textOf(result.execution?.todoId), error });
    },
    async taskCancelled(taskId) {
      followUps.delete(taskId);
      await reportOn(taskId, 'pending');
    },
  });
}

interface FollowUp {
  readonly todo: TodoRecord;
  readonly message: string;
}

/** A conversation works on its to-do until that is done, however many turns it takes. */
async function openTodoOf(taskId: string): Promise<TodoRecord | undefined> {
  // Another window may have ticked it off.
  const { todos } = await window.OrvanApi.json('/api/todos');
  return todos.find((todo) => todo.taskHistoryId === taskId && todo.status !== 'done');
}

/**
 * Who asks why it failed, says thank you or wants a poem meanwhile gets words, and the to-do is no nearer to its end.
 * Words do end it when it waited for an answer, or when it is asked for once more.
 */
function isAside({ todo, message }: FollowUp, result: TaskResult): boolean {
  if (result.mode !== 'chat' || statusOf(result) !== 'done') return false;
  return result.details?.data?.relationship !== 'continue_pending' && message.trim() !== todo.title;
}

function statusOf(result: TaskResult): ReportedTodoStatus {
  if (isUserStoppedResult(result) || result.execution?.reason === 'proposal_refused') return 'pending';
  const { ok, status } = result;
  if (status === 'needs_input') return 'needs_input';
  if (status === 'working') return 'running';
  return ok === false || status === 'blocked' || status === 'failed' ? 'failed' : 'done';
}
