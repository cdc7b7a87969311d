import { errorMessage } from '#shared/coded-error.ts';
import { createEpoch } from '#shared/epoch.ts';
import type { ReportedTodoStatus, TodoActivityEntry, TodoRecord } from '#shared/home/contract.ts';
import type { ApiError } from '../../../contracts/globals/api.ts';
import type { TodoHandlers, TodosFeature } from '../../../contracts/home/todos.ts';
import { createObservableStore } from '../../core/observable-store.ts';

export interface NewTodo {
  readonly title: string;
  readonly dueDate: string;
}

interface AddedTodo extends NewTodo {
  readonly addedAt: string;
}

interface TodoQueue {
  /** The last changed first. */
  readonly todos: readonly TodoRecord[];
  readonly activity: readonly TodoActivityEntry[];
  /** The last load failed, so the lists may be out of date. */
  readonly isStale: boolean;
  /** Why the user's last action failed. */
  readonly error: string;
  /** What is being saved, as it was typed. */
  readonly adding: readonly AddedTodo[];
  /** The to-dos that are being ticked off or deleted. */
  readonly pendingIds: readonly string[];
  readonly handlers?: TodoHandlers;
}

export const todoQueue = createObservableStore<TodoQueue>({
  todos: [],
  activity: [],
  isStale: false,
  error: '',
  adding: [],
  pendingIds: [],
});

const loads = createEpoch();
async function refresh(): Promise<void> {
  const isLatest = loads.begin();
  const answer = await window.OrvanApi.json('/api/todos').catch(() => null);
  if (!isLatest()) return;
  todoQueue.patch(
    answer?.todos ? { todos: answer.todos, activity: answer.activity, isStale: false } : { isStale: true },
  );
}

const report: TodosFeature['report'] = async (id, status, details) => {
  const body = { id, status, ...details };
  const { todo } = await window.OrvanApi.json('/api/todos/status', { method: 'POST', body });
  await refresh();
  return todo;
};

export const todos: TodosFeature = {
  configure: (handlers) => void todoQueue.patch({ handlers }),
  refresh,
  adding: () =>
    todoQueue.snapshot().adding.map(({ title, addedAt }) => ({ isTodo: true, text: title, addedAt })),
  subscribe: todoQueue.subscribe,
  async wasAdded({ text, addedAt }) {
    if (!addedAt) return false;
    const answer = await window.OrvanApi.json('/api/todos').catch(() => null);
    return isAmong(answer?.todos ?? [], text, addedAt);
  },
  report,
};

function isAmong(todos: readonly TodoRecord[], typed: string, addedAt: string): boolean {
  const name = typed.replace(/\s+/g, ' ');
  return todos.some(({ title, createdAt }) => title === name && createdAt >= addedAt);
}

let lastAdded: Promise<unknown> = Promise.resolve();

/** Adds a to-do, one after the other, however fast they are typed. False when it was not saved. */
export function addTodo(typed: NewTodo): Promise<boolean> {
  const todo = { ...typed, addedAt: new Date().toISOString() };
  todoQueue.patch({ adding: [...todoQueue.snapshot().adding, todo], error: '' });
  const added = lastAdded.then(() => save(todo));
  lastAdded = added;
  return added;
}

async function save(todo: AddedTodo): Promise<boolean> {
  const { title, dueDate } = todo;
  try {
    await window.OrvanApi.json('/api/todos', { method: 'POST', body: { title, dueDate } });
    await refresh();
    return true;
  } catch (failure) {
    // Without an answer, as when the runtime has ended, only the list tells whether it was added.
    const isAnswered = Boolean((failure as Partial<ApiError>).status);
    if (!isAnswered) await refresh();
    const { todos, isStale } = todoQueue.snapshot();
    if (!isAnswered && isAmong(todos, title, todo.addedAt)) return true;
    const reason = isAnswered || isStale ? errorMessage(failure) : '';
    todoQueue.patch({ error: reason || 'That task was not added. It is in the field again.' });
    return false;
  } finally {
    todoQueue.patch({ adding: todoQueue.snapshot().adding.filter((other) => other !== todo) });
  }
}

export function setTodoStatus(id: string, status: ReportedTodoStatus): Promise<void> {
  return act(id, 'Could not update that task.', () => report(id, status));
}

export function deleteTodo(id: string): Promise<void> {
  return act(id, 'Could not delete that task.', async () => {
    await window.OrvanApi.json('/api/todos/delete', { method: 'POST', body: { id } });
    await refresh();
  });
}

/** Does something to a to-do, one action at a time on each. */
async function act(id: string, fallback: string, action: () => Promise<unknown>): Promise<void> {
  const pendingIds = () => todoQueue.snapshot().pendingIds;
  if (pendingIds().includes(id)) return;
  todoQueue.patch({ pendingIds: [...pendingIds(), id], error: '' });
  await action().catch((failure) => todoQueue.patch({ error: errorMessage(failure) || fallback }));
  todoQueue.patch({ pendingIds: pendingIds().filter((other) => other !== id) });
}
