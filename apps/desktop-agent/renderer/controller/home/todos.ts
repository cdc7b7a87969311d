import { textOf } from '#shared/checks.ts';
import type { ReportedTodoStatus, TodoRecord } from '#shared/home/contract.ts';
import { isUserStoppedResult } from '#shared/tasks/stopped-result.ts';
import { beginsWithNo } from '#shared/turns/plain-no.ts';
import type { BegunTurn, TodoOperations } from '../../contracts/home/operations.ts';
import type { TaskResult } from '../../contracts/tasks/task-turn.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

/** Joins the work queue to the tasks that work on it. */
export function createTodoOperations(page: PageParts): TodoOperations {
  const { tabs, workspace } = page.stores;
  const todos = feature('todos');

  async function openTasksPage(): Promise<void> {
    page.overlays.closeToolbarPopovers();
    page.taskView.rememberViewportPosition();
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
    // Where an automation was taken up again, its to-do learns only at the end of that turn.
    const takenUpIn = workflowRunId ? page.workflows.taskOfRun(workflowRunId) : undefined;
    if (workflowRunId && !isThere && !takenUpIn)
      return page.workflows.viewWorkflowRun(workflowRunId, { resume: status === 'needs_input' });
    const taskId = takenUpIn ?? taskHistoryId;
    // Whoever looks at a to-do has not asked for it to be worked on.
    if (!taskId) return;
    return page.browser.openTaskDocument(taskId, { historyEntry: true });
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

  /** What was said last in the conversations of open to-dos. An earlier turn may end only after that. */
  const followUps = new Map<string, Promise<FollowUp | undefined>>();

  async function followUpOn(
    taskId: string,
    { message, previous }: Omit<BegunTurn, 'todoId'>,
    earlier?: Promise<FollowUp | undefined>,
  ): Promise<FollowUp | undefined> {
    const todo = await openTodoOf(taskId);
    const question = previous?.status === 'needs_input' ? previous : (await earlier)?.question;
    return todo && { todo, message, question };
  }

  /** A page that was loaded since, or is another window's, has not seen the turn begin. */
  async function unseenFollowUp(taskId: string): Promise<FollowUp | undefined> {
    const messages = tabs.get(taskId)?.snapshot?.messages ?? [];
    const [, ...said] = messages.filter(({ role }) => role === 'user');
    const message = said.at(-1)?.text;
    const followUp = message ? await followUpOn(taskId, { message }) : undefined;
    if (followUp?.todo.status !== 'running') return followUp;
    const waits = followUp.todo.workflowRunId || feature('proposals').isWaiting(taskId);
    return { ...followUp, todo: { ...followUp.todo, status: waits ? 'needs_input' : 'pending' } };
  }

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
    async taskBegan(taskId, { todoId, ...turn }) {
      const earlier = followUps.get(taskId)?.catch(() => undefined);
      const followUp = todoId ? undefined : followUpOn(taskId, turn, earlier);
      if (followUp) followUps.set(taskId, followUp);
      const id = todoId || (await followUp)?.todo.id;
      if (id) await reportOn(taskId, 'running', { todoId: id });
    },
    async taskEnded(taskId, result) {
      const followUp = await (followUps.get(taskId) ?? unseenFollowUp(taskId)).catch(() => undefined);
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
  /** As it stood before. */
  readonly todo: TodoRecord;
  readonly message: string;
  /** What the person had been asked. */
  readonly question?: TaskResult | null | undefined;
}

/** A conversation works on its to-do until that is done, however many turns it takes. */
async function openTodoOf(taskId: string): Promise<TodoRecord | undefined> {
  // Another window may have ticked it off.
  const { todos } = await window.OrvanApi.json('/api/todos');
  return todos.find((todo) => todo.taskHistoryId === taskId && todo.status !== 'done');
}

/**
 * A to-do is done by what it asks for, and by nothing beside it: who wants to know why it failed, says thank you or has
 * something else done meanwhile is no nearer to its end.
 */
function isAside({ todo, message, question }: FollowUp, result: TaskResult): boolean {
  const { relationship, inline_answer: saidAtOnce } = result.details?.data ?? {};
  if (statusOf(result) !== 'done' || relationship === 'continue_pending') return false;
  if (message.trim() === todo.title) return false;
  const isTalk = result.mode === 'chat';
  if (todo.status !== 'needs_input') return isTalk;
  // Of what waits, the planner says whether a message goes on with it. A step that was approved needs no planner.
  if (question?.pendingTask || todo.workflowRunId) return isTalk || Boolean(relationship);
  const isQuestion = question?.execution?.reason === 'clarification_required';
  const asksBack = /[?？؟]\s*$/.test(message);
  // After "No" a text is written if that was the answer. "All right" needs no writing.
  const isCalledOff = beginsWithNo(message) && Boolean(saidAtOnce);
  return isTalk && (!isQuestion || asksBack || isCalledOff);
}

function statusOf(result: TaskResult): ReportedTodoStatus {
  if (isUserStoppedResult(result) || result.execution?.reason === 'proposal_refused') return 'pending';
  const { ok, status } = result;
  if (status === 'needs_input') return 'needs_input';
  if (status === 'working') return 'running';
  return ok === false || status === 'blocked' || status === 'failed' ? 'failed' : 'done';
}
