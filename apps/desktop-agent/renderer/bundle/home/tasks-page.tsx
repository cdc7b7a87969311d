import type { SurfaceControls } from '../../contracts/surfaces.ts';
import { brandText } from '../core/brand-text.ts';
import { classNames } from '../core/controls/class-names.ts';
import { DictationButton } from '../core/controls/dictation-button.tsx';
import { SurfaceButton } from '../core/surface-button.tsx';
import { SurfaceElement } from '../core/surface-element.tsx';
import { useWorkspaceView } from '../core/workspace-view.ts';
import './tasks-page.css';

type TaskControl = SurfaceControls['task-queue'];

interface Filter {
  readonly id: TaskControl;
  readonly value: string;
  readonly label: string;
  readonly count?: TaskControl;
}

const STATUS_FILTERS: readonly Filter[] = [
  { id: 'todo-filter-all', value: 'all', label: 'All', count: 'todo-count' },
  { id: 'todo-filter-active', value: 'active', label: 'Open', count: 'todo-active-count' },
  { id: 'todo-filter-completed', value: 'completed', label: 'Done', count: 'todo-done-count' },
];

const DUE_FILTERS: readonly Filter[] = [
  { id: 'todo-due-filter-all', value: 'all', label: 'Any time' },
  { id: 'todo-due-filter-today', value: 'today', label: 'Today' },
  { id: 'todo-due-filter-week', value: 'week', label: 'This week' },
  { id: 'todo-due-filter-month', value: 'month', label: 'This month' },
];

/** The work queue: what the user has handed over, and what became of it. */
export function TasksPage() {
  const isCollapsed = useWorkspaceView().todoQueueCollapsed === true;
  return (
    <SurfaceElement
      surface="task-queue"
      as="section"
      id="todo-queue"
      className={classNames('todo-queue tasks-page app-page', isCollapsed && 'is-collapsed')}
      aria-label="Tasks"
      hidden={isCollapsed}
    >
      <div className="tasks-page-content">
        <header className="tasks-page-header">
          <small>Work queue</small>
          <h1>Tasks</h1>
          <SurfaceElement surface="task-queue" as="strong" id="todo-summary">
            Your work queue
          </SurfaceElement>
        </header>
        <NewTaskForm />
        <RunningState />
        <Filters />
        <SurfaceElement surface="task-queue" as="ul" id="todo-list" className="todo-list">
          <li className="todo-empty">{brandText('Add work for {{BRAND_NAME}} to handle now or later.')}</li>
        </SurfaceElement>
        <Activity />
      </div>
    </SurfaceElement>
  );
}

function NewTaskForm() {
  return (
    <SurfaceElement surface="task-queue" as="form" id="todo-form" className="todo-form">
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
      <SurfaceElement
        surface="task-queue"
        as="input"
        id="todo-due-date"
        type="date"
        className="ui-field todo-due-date"
        aria-label="Optional due date"
      />
      <DictationButton surface="task-queue" id="todo-voice" />
      <SurfaceElement
        surface="task-queue"
        as="button"
        id="todo-submit"
        type="submit"
        className="ui-button ui-button--primary"
      >
        Add task
      </SurfaceElement>
    </SurfaceElement>
  );
}

function RunningState() {
  return (
    <SurfaceElement surface="task-queue" id="todo-running-state" className="running-empty" hidden>
      <SurfaceElement surface="task-queue" as="strong" id="todo-running-title">
        No task is running
      </SurfaceElement>
      <SurfaceElement surface="task-queue" as="small" id="todo-running-detail">
        Start a task when you’re ready.
      </SurfaceElement>
    </SurfaceElement>
  );
}

function Filters() {
  return (
    <div className="todo-filter-bar">
      <SurfaceElement surface="task-queue" as="span" id="task-status-filter-label">
        Status
      </SurfaceElement>
      <SurfaceElement
        surface="task-queue"
        id="todo-filters"
        className="todo-filters"
        role="group"
        aria-labelledby="task-status-filter-label"
      >
        {STATUS_FILTERS.map((filter) => (
          <FilterButton key={filter.id} {...filter} attribute="data-todo-filter" />
        ))}
      </SurfaceElement>
      <SurfaceElement surface="task-queue" as="span" id="task-due-filter-label">
        Due
      </SurfaceElement>
      <SurfaceElement
        surface="task-queue"
        id="todo-due-filters"
        className="todo-filters todo-due-filters"
        role="group"
        aria-labelledby="task-due-filter-label"
      >
        {DUE_FILTERS.map((filter) => (
          <FilterButton key={filter.id} {...filter} attribute="data-todo-due-filter" />
        ))}
      </SurfaceElement>
    </div>
  );
}

function FilterButton({ id, value, label, count, attribute }: Filter & { readonly attribute: string }) {
  return (
    <SurfaceButton
      surface="task-queue"
      id={id}
      className={classNames('ui-button ui-button--tab ui-button--compact', value === 'all' && 'is-active')}
      {...{ [attribute]: value }}
    >
      {label}
      {count && (
        <SurfaceElement surface="task-queue" as="small" id={count}>
          0
        </SurfaceElement>
      )}
    </SurfaceButton>
  );
}

function Activity() {
  return (
    <section className="todo-log" aria-labelledby="todo-log-title">
      <header>
        <h2 id="todo-log-title">Activity</h2>
        <small>Latest update for each task</small>
        <SurfaceElement surface="task-queue" as="small" id="todo-log-count">
          0 updates today
        </SurfaceElement>
      </header>
      <SurfaceElement surface="task-queue" as="ul" id="todo-log-list" className="todo-log-list">
        <li className="todo-empty">No task activity yet today.</li>
      </SurfaceElement>
    </section>
  );
}
