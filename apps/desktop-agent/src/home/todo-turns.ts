import { logFailure } from '#common/storage/storage-trouble.ts';
import { membersOf, textOf, type Unread } from '#shared/checks.ts';
import { reportAfter, type TodoOutcome } from '#shared/home/todo-outcome.ts';
import type { TodoRecord } from '#shared/home/todos.ts';
import type { TaskHistoryResult } from '#shared/turns/history.ts';
import { beginsWithNo } from '#shared/turns/plain-no.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import type { Todos } from './todos.ts';

/** Keeps the to-dos that turns work on true, whether or not a page is there to see how the turn ends. */
export interface TodoTurns {
  /** Gives what to call with how the turn ended. */
  begin(turn: BegunTurn): (result: AgentTurnResult) => Promise<void>;
  /** For work that is no turn, such as a step that was approved. */
  end(threadId: string, result: TodoOutcome): Promise<void>;
}

export interface BegunTurn {
  readonly threadId: string;
  /** Named by the first turn only. */
  readonly todoId: string;
  readonly message: string;
  /** What the conversation stood at. */
  readonly previous: Unread<TaskHistoryResult> | undefined;
}

interface FollowUp extends Pick<BegunTurn, 'message' | 'previous'> {
  /** As it stood before. */
  readonly todo: TodoRecord;
}

export function createTodoTurns(
  { listTodos, reportTodo }: Pick<Todos, 'listTodos' | 'reportTodo'>,
  isStepWaiting: (threadId: string) => Promise<boolean>,
): TodoTurns {
  /** The to-do that a conversation works on. It does so until that is done, however many turns it takes. */
  async function openTodoOf(threadId: string): Promise<TodoRecord | undefined> {
    const todos = await listTodos();
    return todos.find(({ taskHistoryId, status }) => taskHistoryId === threadId && status !== 'done');
  }

  async function show({ threadId, todoId, message, previous }: BegunTurn): Promise<FollowUp | undefined> {
    const todo = todoId ? undefined : await openTodoOf(threadId);
    const id = todoId || todo?.id;
    if (id) await reportTodo(id, { status: 'running', taskHistoryId: threadId });
    return todo && { todo, message, previous };
  }

  async function end(threadId: string, result: TodoOutcome): Promise<void> {
    const id = textOf(result.execution?.todoId) || (await openTodoOf(threadId))?.id;
    if (id) await reportTodo(id, { ...reportAfter(result), taskHistoryId: threadId });
  }

  async function endAside(threadId: string, { todo }: FollowUp, result: AgentTurnResult): Promise<void> {
    const { id, status, error } = todo;
    // An automation that was called off has said itself how its to-do stands, and so has a step approved meanwhile.
    if ((await openTodoOf(threadId))?.status !== 'running') return;
    const isRefused = result.details?.data?.refuses_pending === true;
    // It may have asked for more than what was refused.
    const waits = status === 'needs_input' && (!isRefused || (await isStepWaiting(threadId)));
    const before = status === 'failed' || waits ? status : 'pending';
    await reportTodo(id, { status: before, error, taskHistoryId: threadId });
  }

  return {
    begin(turn) {
      const { threadId } = turn;
      const shown = show(turn).catch(logFailure);
      return async (result) => {
        const followUp = await shown;
        const ended =
          followUp && isAside(followUp, result)
            ? endAside(threadId, followUp, result)
            : end(threadId, result);
        await ended.catch(logFailure);
      };
    },
    end: (threadId, result) => end(threadId, result).catch(logFailure),
  };
}

/**
 * Whether a message is about something beside the to-do. That is done by what it asks for, and by nothing
 * else: who wants to know why it failed, says thank you or has something else done meanwhile is no nearer to
 * its end.
 */
function isAside({ todo, message, previous }: FollowUp, result: AgentTurnResult): boolean {
  const { relationship, inline_answer: saidAtOnce } = result.details?.data ?? {};
  if (reportAfter(result).status !== 'done' || relationship === 'continue_pending') return false;
  if (message.trim() === todo.title) return false;
  const isTalk = result.mode === 'chat';
  if (todo.status !== 'needs_input') return isTalk;
  const asked = membersOf(previous);
  const question = asked.status === 'needs_input' ? asked : null;
  // Of what waits, the planner says whether a message goes on with it. A step that was approved needs no planner.
  if (question?.pendingTask || todo.workflowRunId) return isTalk || Boolean(relationship);
  const isQuestion = membersOf(question?.execution).reason === 'clarification_required';
  const asksBack = /[?？؟]\s*$/.test(message);
  // After "No" a text is written if that was the answer. "All right" needs no writing.
  const isCalledOff = beginsWithNo(message) && Boolean(saidAtOnce);
  return isTalk && (!isQuestion || asksBack || isCalledOff);
}
