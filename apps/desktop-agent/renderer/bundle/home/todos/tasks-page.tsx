import { useRef, useState } from 'preact/hooks';
import { BRAND_NAME } from '#shared/brand-config.ts';
import type { TodoActivityEntry } from '#shared/home/contract.ts';
import { pluralize } from '#shared/text/pluralize.ts';
import { formatClockTime } from '../../../page/utilities/format-utils.ts';
import { Button } from '../../core/controls/button.tsx';
import { DictationButton } from '../../core/controls/dictation-button.tsx';
import { Segments } from '../../core/controls/segments.tsx';
import { useObservableStore } from '../../core/observable-store.ts';
import { SurfaceElement } from '../../core/surface-element.tsx';
import { surfaceState } from '../../core/surface-state.ts';
import { filledFields, unsentForms, useUnsentFields } from '../../core/unsent-fields.ts';
import { useWorkspaceView } from '../../core/workspace-view.ts';
import { useSteadyRows } from './steady-rows.ts';
import { OptimisticTodoCard, TodoCard } from './todo-cards.tsx';
import { addTodo, type NewTodo, todoQueue } from './todo-queue.ts';
import {
  computeTodoGroups,
  type DueFilter,
  hasResult,
  taskAddress,
  todoMatchesDueFilter,
} from './todo-view.ts';

type StatusFilter = 'all' | 'active' | 'completed';

const STATUS_FILTERS = { all: 'All', active: 'Open', completed: 'Done' };
const DUE_FILTERS = { all: 'Any time', today: 'Today', week: 'This week', month: 'This month' };
const EMPTY_MESSAGES = {
  all: `Add work for ${BRAND_NAME} to handle now or later.`,
  active: 'No active tasks right now.',
  completed: 'Completed tasks will appear here.',
};
const ACTIVITY_LABELS: Readonly<Record<string, string>> = {
  added: 'Added',
  started: 'Started',
  stopped: 'Stopped',
  interrupted: 'Interrupted',
  needs_input: 'Needs input',
  preparing: 'Preparing',
  prepared: 'Prepared',
  completed: 'Completed',
  reopened: 'Reopened',
  deleted: 'Deleted',
  blocked: 'Blocked',
} satisfies Record<TodoActivityEntry['type'], string>;
const MOST_UPDATES = 6;

/** The work queue: what the user has handed over, and what became of it. */
export function TasksPage() {
  const isCollapsed = useWorkspaceView().todoQueueCollapsed === true;
  const { todos, adding, error, isStale } = useObservableStore(todoQueue);
  const [status, setStatus] = useState<StatusFilter>('all');
  const [due, setDue] = useState<DueFilter>('all');
  const groups = computeTodoGroups(todos);
  const matching = groups[status].filter((todo) => todoMatchesDueFilter(todo, due));
  const { rows, isHeld, list } = useSteadyRows(matching, `${status} ${due}`);
  // It stands above the list, which it would move.
  const tellsOfRunning = useRef(false);
  if (!isHeld) tellsOfRunning.current = groups.running.length > 0;
  /** Changes the filters so that a new to-do is in the list: whoever adds something wants to see it. */
  const showNew = (todo: NewTodo) => {
    setStatus((chosen) => (chosen === 'completed' ? 'all' : chosen));
    setDue((chosen) => (todoMatchesDueFilter(todo, chosen) ? chosen : 'all'));
  };
  const trouble = error || (isStale && 'Could not load the local work queue.');

  return (
    <section id="todo-queue" className="tasks-page" aria-label="Tasks" hidden={isCollapsed}>
      <div className="tasks-page-content">
        <header className="tasks-page-header">
          <h1>Tasks</h1>
          <p id="todo-summary">
            {adding.length > 0
              ? 'Adding task…'
              : `${groups.active.length} open · ${groups.completed.length} done`}
          </p>
        </header>
        <NewTaskForm onAdd={showNew} />
        {tellsOfRunning.current && <RunningState count={groups.running.length} />}
        <div className="todo-filter-bar">
          <Filter name="Status" labels={STATUS_FILTERS} value={status} onChoose={setStatus} groups={groups} />
          <Filter name="Due" labels={DUE_FILTERS} value={due} onChoose={setDue} />
        </div>
        {trouble && (
          <p className="todo-error" role="alert">
            {trouble}
          </p>
        )}
        <ul {...list} id="todo-list" className="todo-list">
          {adding.map((todo, position) => <OptimisticTodoCard key={position} {...todo} />).toReversed()}
          {rows.map((todo) => (
            <TodoCard key={todo.id} todo={todo} />
          ))}
          {adding.length === 0 && !isStale && rows.length === 0 && (
            <li className="todo-empty">
              {groups[status].length > 0 ? 'Nothing is due in that time.' : EMPTY_MESSAGES[status]}
            </li>
          )}
        </ul>
        <Activity />
      </div>
    </section>
  );
}

function RunningState({ count }: { readonly count: number }) {
  return (
    <div className="todo-running-state">
      <strong>{count > 0 ? `${pluralize(count, 'task')} running` : 'No task is running'}</strong>
      <small>
        {count > 0 ? `${BRAND_NAME} is completing the requested work.` : 'Start a task when you’re ready.'}
      </small>
    </div>
  );
}

const UNSENT_FORM = 'todo';

function NewTaskForm({ onAdd }: { readonly onAdd: (todo: NewTodo) => void }) {
  const { adding, handlers } = useObservableStore(todoQueue);
  const ownForm = useRef<HTMLFormElement>(null);
  // The title is kept with the other unsent texts.
  useUnsentFields(ownForm, UNSENT_FORM);

  async function submit(form: HTMLFormElement): Promise<void> {
    const [titleField, dueField] = form.querySelectorAll('input');
    if (!titleField || !dueField || !handlers?.finishDictation(titleField)) return;
    const [title, dueDate] = [titleField.value.trim(), dueField.value];
    if (!title) return;
    const showTitle = (value: string) => surfaceState('task-queue').patch('todo-input', { value });
    // Before the field is emptied: until it is saved, it counts as unsent.
    const added = addTodo({ title, dueDate });
    showTitle('');
    dueField.value = '';
    // The next letters are the next task's, also after a date.
    titleField.focus();
    onAdd({ title, dueDate });
    if (await added) {
      unsentForms.keep(UNSENT_FORM, filledFields({ dueDate: dueField.value }));
      return;
    }
    // Beside what has been typed since.
    showTitle([title, titleField.value].filter(Boolean).join(', '));
    dueField.value ||= dueDate;
  }

  return (
    <form
      ref={ownForm}
      id="todo-form"
      className="todo-form"
      onSubmit={(event) => {
        event.preventDefault();
        void submit(event.currentTarget);
      }}
    >
      <SurfaceElement
        surface="task-queue"
        as="input"
        id="todo-input"
        type="text"
        className="ui-field"
        autocomplete="off"
        placeholder="Add a task to your queue…"
        aria-label="Task title"
      />
      <input
        id="todo-due-date"
        name="dueDate"
        type="date"
        className="ui-field"
        aria-label="Optional due date"
      />
      <DictationButton surface="task-queue" id="todo-voice" />
      <Button id="todo-submit" type="submit" variant="primary">
        {adding.length > 0 ? 'Adding' : 'Add task'}
      </Button>
    </form>
  );
}

function Filter<Value extends string>(props: {
  readonly name: string;
  readonly labels: Readonly<Record<Value, string>>;
  readonly value: Value;
  readonly onChoose: (value: Value) => void;
  readonly groups?: Readonly<Record<NoInfer<Value>, readonly unknown[]>>;
}) {
  return (
    <div className="todo-filters">
      <span aria-hidden="true">{props.name}</span>
      <Segments
        label={props.name}
        value={props.value}
        onChoose={props.onChoose}
        choices={(Object.keys(props.labels) as Value[]).map((value) => [
          value,
          <>
            {props.labels[value]}
            {props.groups && <small>{props.groups[value].length}</small>}
          </>,
        ])}
      />
    </div>
  );
}

function Activity() {
  const { activity, isStale } = useObservableStore(todoQueue);
  const byTodo = Map.groupBy(activity, ({ todoId, title, id }) => todoId || title || id);
  const latest = Array.from(byTodo.values(), ([newest]) => newest!).slice(0, MOST_UPDATES);
  return (
    <section className="todo-log" aria-labelledby="todo-log-title">
      <header>
        <h2 id="todo-log-title">Activity</h2>
        <small>Latest update for each task</small>
        <small id="todo-log-count">{pluralize(latest.length, 'update')} today</small>
      </header>
      <ul id="todo-log-list" className="todo-log-list">
        {latest.map((entry) => (
          <ActivityItem key={entry.id} {...entry} />
        ))}
        {latest.length === 0 && (
          <li className="todo-empty">
            {isStale ? 'Could not load today’s activity.' : 'No task activity yet today.'}
          </li>
        )}
      </ul>
    </section>
  );
}

function ActivityItem({ type, todoId, title, detail, at }: TodoActivityEntry) {
  const { todos, handlers } = useObservableStore(todoQueue);
  const todo = todos.find(({ id }) => id === todoId);
  const name = title || 'Task';
  return (
    <li className="todo-log-item" data-activity-type={type}>
      <time dateTime={at}>{formatClockTime(at)}</time>
      <div className="todo-text">
        <span>
          <b>{ACTIVITY_LABELS[type] ?? 'Updated'}</b>{' '}
          {todo && hasResult(todo) ? (
            <a
              dir="auto"
              href={taskAddress(todoId)}
              title={taskAddress(todoId)}
              onClick={(event) => {
                event.preventDefault();
                handlers?.view(todo);
              }}
            >
              {name}
            </a>
          ) : (
            <bdi>{name}</bdi>
          )}
        </span>
        {detail && <small>{detail}</small>}
      </div>
    </li>
  );
}
