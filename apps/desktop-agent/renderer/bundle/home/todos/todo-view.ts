// How to-dos are grouped, filtered and worded.
import { BRAND_NAME } from '#shared/brand-config.ts';
import type { TodoRecord } from '#shared/home/contract.ts';
import { formatTodoDueDate, localDateKey } from '../../../page/utilities/format-utils.ts';

export type DueFilter = 'all' | 'today' | 'week' | 'month';

export const NO_TODOS = `Tasks you give ${BRAND_NAME} will appear here.`;

export const taskAddress = (id: string) => `orvanta://tasks/${encodeURIComponent(id)}`;

/** Whether somebody has worked on a to-do, and where can be opened. */
export const hasResult = ({ taskHistoryId, workflowRunId }: TodoRecord) =>
  Boolean(taskHistoryId || workflowRunId);

export function computeTodoGroups(todos: readonly TodoRecord[]) {
  const active = todos.filter(({ status }) => status !== 'done');
  const completed = todos.filter(({ status }) => status === 'done');
  const parts = [
    active.length && `${active.length} open`,
    completed.length && `${completed.length} completed`,
  ];
  return {
    all: [...active, ...completed],
    active,
    completed,
    running: todos.filter(({ status }) => status === 'running'),
    summary: parts.filter(Boolean).join(' · ') || 'No delegated tasks yet',
  };
}

/** Whether a to-do is due in the chosen time. A week runs from Monday to Sunday. */
export function todoMatchesDueFilter(
  { dueDate }: Pick<TodoRecord, 'dueDate'>,
  filter: DueFilter,
  today = new Date(),
): boolean {
  if (filter === 'all') return true;
  if (!dueDate) return false;
  if (filter === 'today') return dueDate === localDateKey(today);
  if (filter === 'month') return dueDate.startsWith(localDateKey(today).slice(0, 7));
  const monday = today.getDate() - ((today.getDay() + 6) % 7);
  const dayKey = (day: number) => localDateKey(new Date(today.getFullYear(), today.getMonth(), day));
  return dueDate >= dayKey(monday) && dueDate <= dayKey(monday + 6);
}

export function todoViewModel(todo: TodoRecord) {
  const isDone = todo.status === 'done';
  const isRunning = todo.status === 'running';
  const needsInput = todo.status === 'needs_input';
  const failed = todo.status === 'failed' || Boolean(todo.error);
  const opensResult = hasResult(todo) && (isDone || isRunning || needsInput);

  function words(): [status: string, action: string] {
    if (isDone) return ['Completed', opensResult ? 'View result' : 'Run again'];
    if (isRunning) return ['Running', 'View progress'];
    if (needsInput) return ['Needs input', opensResult ? 'Continue' : 'Run again'];
    return failed ? ['Needs attention', 'Run again'] : ['Open', 'Run'];
  }

  const [statusText, primaryActionLabel] = words();
  return {
    isDone,
    isRunning,
    needsInput,
    failed,
    isOverdue: !isDone && !!todo.dueDate && todo.dueDate < localDateKey(),
    dueLabel: formatTodoDueDate(todo.dueDate ?? ''),
    statusText,
    action: opensResult || isRunning ? ('view' as const) : ('run' as const),
    primaryActionLabel,
    compactActionLabel: isRunning ? 'View' : primaryActionLabel,
  };
}
