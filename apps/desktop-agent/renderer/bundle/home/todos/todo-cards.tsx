import { Check, LoaderCircle, Trash2 } from 'lucide-preact';
import { useId } from 'preact/hooks';
import { formatTodoDueDate, relativeTime } from '../../../page/utilities/format-utils.ts';
import { Button } from '../../core/controls/button.tsx';
import { classNames } from '../../core/controls/class-names.ts';
import { dropSecondPress } from '../../core/controls/drop-second-press.ts';
import { useObservableStore } from '../../core/observable-store.ts';
import type { TodoRow } from './steady-rows.ts';
import { deleteTodo, type NewTodo, setTodoStatus, todoQueue } from './todo-queue.ts';
import { todoViewModel } from './todo-view.ts';
import './todos.css';

interface TodoProps {
  readonly todo: TodoRow;
}

/** A to-do of the Tasks page. */
export function TodoCard({ todo }: TodoProps) {
  const { handlers, pendingIds } = useObservableStore(todoQueue);
  // It describes the buttons, which all to-dos have: who listens must know which one they run or delete.
  const titleId = useId();
  const view = todoViewModel(todo);
  const state = classNames(
    view.isDone && 'is-done',
    view.isRunning && 'is-running',
    view.needsInput && 'is-needs-input',
    view.failed && 'is-failed',
    todo.isGone && 'is-gone',
  );
  return (
    <li className={classNames('ui-card todo-card', state)} onClickCapture={dropSecondPress}>
      <DoneToggle todo={todo} titleId={titleId} />
      <div className="todo-text">
        <strong id={titleId} dir="auto">
          {todo.title}
        </strong>
        <small>
          {!view.isDone && <span className="todo-status">{view.statusText} · </span>}
          {relativeTime(todo.updatedAt || todo.createdAt)}
          <DueDate dueDate={todo.dueDate} isOverdue={view.isOverdue} />
        </small>
      </div>
      <Button
        variant={view.isDone ? 'secondary' : 'soft'}
        size="compact"
        className="todo-primary-action"
        aria-describedby={titleId}
        onClick={() => handlers?.[view.action](todo)}
      >
        {view.primaryActionLabel}
      </Button>
      <button
        type="button"
        className="ui-icon-button todo-delete"
        aria-label="Delete task"
        aria-describedby={titleId}
        title="Delete task"
        aria-disabled={pendingIds.includes(todo.id)}
        onClick={() => deleteTodo(todo.id)}
      >
        <Trash2 size={16} aria-hidden="true" />
      </button>
      {view.isRunning && <span className="todo-progress" aria-hidden="true" />}
    </li>
  );
}

export function OptimisticTodoCard({ title, dueDate }: NewTodo) {
  return (
    <li className="ui-card todo-card is-optimistic" aria-live="polite">
      <span className="todo-check" />
      <div className="todo-text">
        <strong dir="auto">{title}</strong>
        <small>
          Open · just now
          <DueDate dueDate={dueDate} isOverdue={false} />
        </small>
      </div>
      <span className="pill">Saving</span>
    </li>
  );
}

/** A to-do in one line. In the toolbar's preview it can be run, too. */
export function TodoSummaryItem({ todo, hasActions = false }: TodoProps & { readonly hasActions?: boolean }) {
  const { handlers } = useObservableStore(todoQueue);
  const titleId = useId();
  const view = todoViewModel(todo);
  return (
    <li
      className={classNames('todo-summary-item', view.isDone && 'is-done', todo.isGone && 'is-gone')}
      onClickCapture={dropSecondPress}
    >
      <DoneToggle todo={todo} titleId={titleId} />
      <div className="todo-text">
        <strong id={titleId} dir="auto">
          {todo.title}
        </strong>
        <small>{[view.statusText, view.dueLabel].filter(Boolean).join(' · ')}</small>
      </div>
      {hasActions && (
        <Button size="compact" aria-describedby={titleId} onClick={() => handlers?.[view.action](todo)}>
          {view.compactActionLabel}
        </Button>
      )}
    </li>
  );
}

/**
 * The button that ticks a to-do off. Not `disabled` while it waits for the runtime: that would drop the
 * keyboard's focus.
 */
function DoneToggle({ todo: { id, status }, titleId }: TodoProps & { readonly titleId: string }) {
  const { pendingIds } = useObservableStore(todoQueue);
  if (status === 'running')
    return <LoaderCircle className="todo-running" role="img" aria-label="Task is running" />;
  const next = status === 'done' ? 'active' : 'done';
  return (
    <button
      type="button"
      className="todo-check"
      aria-label={`Mark task as ${next}`}
      aria-describedby={titleId}
      title={`Mark as ${next}`}
      aria-disabled={pendingIds.includes(id)}
      onClick={() => setTodoStatus(id, status === 'done' ? 'pending' : 'done')}
    >
      <Check aria-hidden="true" />
    </button>
  );
}

function DueDate({ dueDate, isOverdue }: { readonly dueDate: string | null; readonly isOverdue: boolean }) {
  if (!dueDate) return null;
  return (
    <>
      {' · '}
      <time className={classNames('todo-due', isOverdue && 'is-overdue')} dateTime={dueDate}>
        {formatTodoDueDate(dueDate)}
      </time>
    </>
  );
}
