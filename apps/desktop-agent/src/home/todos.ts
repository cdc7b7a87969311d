import type { Found } from '#common/storage/versioned-store.ts';
import { isRecord, type JsonRecord, listOf, textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type {
  ReportedTodoStatus,
  TodoActivityEntry,
  TodoPatch,
  TodoRecord,
  TodoStatus,
} from '#shared/home/contract.ts';
import { oneLine } from '#shared/text/one-line.ts';
import type { ProposalStanding } from '#shared/turns/proposal.ts';
import type { PrepareTodoGroundwork } from '../hosted/ai/operations/groundwork.ts';
import { type Draft, now, openStore, refuse, takeOut, timedId, trimmed } from './store.ts';

interface Queue {
  todos: Draft<TodoRecord>[];
  activity: TodoActivityEntry[];
}

export interface NewTodo {
  readonly title?: unknown;
  readonly notes?: unknown;
  readonly dueDate?: unknown;
}

export type Todos = ReturnType<typeof createTodos>;

export interface TodoReport {
  readonly status: ReportedTodoStatus;
  readonly taskHistoryId?: string | undefined;
  readonly error?: string | null | undefined;
}

const TODO_FAILED = 'Task could not be completed.';
const MOST_ACTIVITY = 500;

type Note = readonly [type: TodoActivityEntry['type'] | null, detail: string];

const STOPPED: Note = ['stopped', 'Task stopped before it was done.'];
const INTERRUPTED: Note = ['interrupted', 'Task interrupted before it was done.'];

/**
 * What the log says when a to-do gets a status. Without a type nothing is logged, but for a to-do that was done before.
 */
const STATUS_NOTES: Record<TodoStatus, Note> = {
  done: ['completed', 'Task marked complete.'],
  pending: [null, 'Task reopened.'],
  running: ['started', 'Task started by the user.'],
  needs_input: ['needs_input', 'Task is waiting for user input.'],
  preparing: ['preparing', 'Groundwork preparation started.'],
  ready: ['prepared', 'Groundwork prepared.'],
  failed: ['blocked', TODO_FAILED],
};

/** The work queue, with a log of what happened to its to-dos. `announce` is told of every change. */
export function createTodos(
  rootDir: string,
  prepare: PrepareTodoGroundwork,
  announce: () => void = () => undefined,
) {
  const store = openStore(rootDir, 'todos.local.json', {
    version: 3,
    holds: 'todos',
    keepsCopy: true,
    secretsIn: 'words',
    createDefault: () => readQueue({}),
    migrate: readQueue,
  });

  async function change<Result>(edit: (queue: Queue) => Result): Promise<Result> {
    const result = await store.change(edit);
    announce();
    return result;
  }

  async function listTodos(): Promise<TodoRecord[]> {
    return newestFirst((await store.read()).todos, (todo) => todo.updatedAt || todo.createdAt);
  }

  /** What happened on a UTC day. */
  async function listDailyTodoLog(day = now().slice(0, 10)): Promise<TodoActivityEntry[]> {
    const entries = (await store.read()).activity.filter(({ date }) => textOf(date).startsWith(day));
    // Of two entries of one millisecond the later one is the newer.
    return newestFirst(entries.reverse(), ({ at }) => at);
  }

  function addTodo(input: NewTodo): Promise<TodoRecord> {
    return change((queue) => {
      const createdAt = now();
      const todo: TodoRecord = {
        id: timedId('todo', 5),
        title: oneLine(input.title) || refuse('Task title is required.'),
        notes: trimmed(input.notes),
        dueDate: readDueDate(trimmed(input.dueDate)),
        status: 'pending',
        createdAt,
        updatedAt: createdAt,
        groundwork: null,
        lastPreparedAt: null,
        error: null,
      };
      queue.todos.push(todo);
      log(queue, todo, 'added', 'Task added to work queue.');
      return todo;
    });
  }

  function updateTodo(id: string, patch: TodoPatch): Promise<TodoRecord> {
    return change((queue) => applyPatch(queue, findTodo(queue, id), patch));
  }

  /** How the work on it stands. A report that names no conversation leaves the link to the earlier one. */
  function reportTodo(id: string, { status, taskHistoryId, error }: TodoReport): Promise<TodoRecord> {
    return updateTodo(id, {
      status,
      completedAt: status === 'done' ? now() : null,
      error: status === 'failed' ? error || TODO_FAILED : null,
      ...(status === 'running' && { startedAt: now() }),
      ...(status !== 'pending' && taskHistoryId && { taskHistoryId }),
    });
  }

  function deleteTodo(id: string): Promise<TodoRecord> {
    return change((queue) => {
      const todo = takeOut(queue.todos, findTodo(queue, id));
      log(queue, todo, 'deleted', 'Task deleted from work queue.');
      return todo;
    });
  }

  /**
   * Settles the to-dos of a step that was decided. What was refused, or can't be approved any more, was not
   * done. What perhaps was done is for the user to look after.
   */
  async function settleTodosOf({ threadId, state, note }: ProposalStanding): Promise<void> {
    const hasWaited = ({ status, taskHistoryId }: TodoRecord) =>
      status === 'needs_input' && taskHistoryId === threadId;
    const patch: TodoPatch =
      state === 'unknown' ? { status: 'failed', error: note } : { status: 'pending', error: null };
    await changeAll(hasWaited, patch);
  }

  /**
   * Opens the to-dos again on which nothing works any more. No turn outlives the runtime, nor the page that
   * works it out itself. The run of a workflow does, and its to-do leads back to it.
   */
  async function reopenInterruptedTodos(
    isAtWork: (todo: TodoRecord) => boolean = () => false,
  ): Promise<void> {
    const wasInterrupted = (todo: TodoRecord) =>
      todo.status === 'running' && !todo.workflowRunId && !isAtWork(todo);
    await changeAll(wasInterrupted, { status: 'pending' }, INTERRUPTED);
  }

  async function changeAll(
    isMeant: (todo: TodoRecord) => boolean,
    patch: TodoPatch,
    stopped?: Note,
  ): Promise<void> {
    if (!(await store.read()).todos.some(isMeant)) return;
    await change((queue) => {
      for (const todo of queue.todos.filter(isMeant)) applyPatch(queue, todo, patch, stopped);
    });
  }

  /** Asks the hosted service for a brief and keeps it on the to-do. */
  async function prepareTodoById(id: string): Promise<TodoRecord> {
    const preparing = await updateTodo(id, { status: 'preparing', error: null });
    const { ok, groundwork, error, ...preparation } = await prepareTodoGroundwork(preparing, prepare);
    return change((queue) => {
      const todo = findTodo(queue, id);
      // The user may have run it or ticked it off meanwhile.
      const outcome: TodoPatch =
        todo.status === 'preparing' ? { status: ok ? 'ready' : 'failed', error } : {};
      return applyPatch(queue, todo, { groundwork, preparation, lastPreparedAt: now(), ...outcome });
    });
  }

  return Object.freeze({
    listTodos,
    listDailyTodoLog,
    addTodo,
    updateTodo,
    reportTodo,
    deleteTodo,
    reopenInterruptedTodos,
    settleTodosOf,
    prepareTodoById,
  });
}

/** Has the hosted AI prepare a to-do. Only its title and notes leave the machine. */
async function prepareTodoGroundwork({ title, notes }: TodoRecord, prepare: PrepareTodoGroundwork) {
  const reply = await prepare({ title: trimmed(title), notes: textOf(notes) }).catch(
    (error): JsonRecord => ({ error: errorMessage(error) || 'Groundwork preparation is unavailable.' }),
  );
  return {
    ok: Boolean(reply.ok),
    groundwork: reply.data ?? null,
    error: textOf(reply.error) || null,
    source: reply.source ?? null,
    model: reply.model ?? null,
    query: null,
    searchContext: null,
  };
}

function readQueue({ todos, activity }: Found<Queue>): Queue {
  const records = <Entry>(list: unknown) => listOf(list).filter(isRecord) as Entry[];
  return { todos: records(todos), activity: records(activity) };
}

function readDueDate(day: string): string | null {
  if (!day) return null;
  if (!/^\d{4}-\d{2}-\d{2}$/.test(day)) refuse('Due date must use YYYY-MM-DD format.');
  return new Date(day).toJSON()?.startsWith(day) ? day : refuse('Due date is invalid.');
}

function findTodo({ todos }: Queue, id: string): Draft<TodoRecord> {
  return todos.find((todo) => todo.id === id) ?? refuse('Task was not found.');
}

/** Changes a to-do. `stopped` is what the log says of one that was under way and is open again. */
function applyPatch(
  queue: Queue,
  todo: Draft<TodoRecord>,
  patch: TodoPatch,
  stopped: Note = STOPPED,
): TodoRecord {
  const wasDone = todo.status === 'done';
  const wasUnderWay = todo.status === 'running' || todo.status === 'needs_input';
  Object.assign(todo, patch, { id: todo.id, updatedAt: now() });
  const { status } = patch;
  if (!status || (wasDone && status === 'done')) return todo;
  const isStopped = status === 'pending' && wasUnderWay;
  const note = isStopped ? stopped : STATUS_NOTES[status];
  const [type, detail] = status === 'ready' && !todo.groundwork ? [null, 'Task updated.'] : note;
  const loggedAs = wasDone ? 'reopened' : type;
  if (loggedAs) log(queue, todo, loggedAs, (status === 'failed' && todo.error) || detail);
  return todo;
}

function log(queue: Queue, { id, title }: TodoRecord, type: TodoActivityEntry['type'], detail: string): void {
  const at = now();
  const entry = { id: timedId('activity', 5), type, todoId: id, title, detail, at, date: at.slice(0, 10) };
  queue.activity = [...queue.activity, entry].slice(-MOST_ACTIVITY);
}

function newestFirst<Entry>(entries: Entry[], timeOf: (entry: Entry) => string): Entry[] {
  return entries.sort((a, b) => Number(timeOf(a) < timeOf(b)) - Number(timeOf(a) > timeOf(b)));
}
