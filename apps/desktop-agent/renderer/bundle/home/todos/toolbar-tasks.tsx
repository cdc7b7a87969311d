import { ArrowRight, Search, SquareCheckBig } from 'lucide-preact';
import { useEffect, useState } from 'preact/hooks';
import type { ToolbarSearchFeature } from '../../../contracts/home/todos.ts';
import { Button } from '../../core/controls/button.tsx';
import { classNames } from '../../core/controls/class-names.ts';
import { useObservableStore } from '../../core/observable-store.ts';
import { Popover } from '../../core/popover/popover.tsx';
import { useWorkspaceView } from '../../core/workspace-view.ts';
import { useSteadyRows } from './steady-rows.ts';
import { TodoSummaryItem } from './todo-cards.tsx';
import { todoQueue, todos } from './todo-queue.ts';
import { computeTodoGroups, NO_TODOS } from './todo-view.ts';

/** The toolbar's preview of the work queue. It shows while the sidebar is on top, where that has no Tasks row. */
export function ToolbarTasksControl() {
  const queue = useObservableStore(todoQueue);
  const isPageShown = useWorkspaceView().todoQueueCollapsed === false;
  const [open, setOpen] = useState(false);
  const { all, active, summary } = computeTodoGroups(queue.todos);
  const { rows, list } = useSteadyRows(all);
  useEffect(() => void (open && todos.refresh()), [open]);
  return (
    <>
      <Button
        id="task-list-toggle"
        variant="tab"
        size="compact"
        className={classNames('task-list-tool', isPageShown && 'is-active')}
        aria-label="Preview tasks"
        aria-expanded={open}
        aria-controls="toolbar-tasks-popover"
        onClick={() => setOpen(!open)}
      >
        <SquareCheckBig size={14} aria-hidden="true" />
        <span className="top-toolbar-name">Tasks</span>{' '}
        <small id="toolbar-task-count" data-drawn-text={active.length} />
      </Button>
      <Popover
        id="toolbar-tasks-popover"
        className="tasks-popover"
        role="dialog"
        aria-label="Task preview"
        open={open}
        anchor="task-list-toggle"
        placement="bottom"
        onDismiss={() => setOpen(false)}
        onClick={({ target }) => (target as Element).closest('.ui-button') && setOpen(false)}
      >
        <header>
          <div className="todo-text">
            <strong>Tasks</strong>
            <small>{summary}</small>
          </div>
          <span className="pill">{active.length}</span>
        </header>
        <ul {...list} className="todo-list">
          {open && rows.slice(0, 4).map((todo) => <TodoSummaryItem key={todo.id} todo={todo} hasActions />)}
          {rows.length === 0 && <li className="todo-empty">{NO_TODOS}</li>}
        </ul>
        <Button variant="quiet" size="compact" onClick={() => queue.handlers?.openTasksPage()}>
          View all tasks
          <ArrowRight size={14} aria-hidden="true" />
        </Button>
      </Popover>
    </>
  );
}

let onSearch: (text: string) => unknown = () => undefined;

export const toolbarSearch: ToolbarSearchFeature = {
  configure({ onSubmit }) {
    onSearch = onSubmit;
  },
};

/** A field that starts a task. The toolbar has no room for it beside the tabs, and keeps it hidden. */
export function ToolbarSearchForm() {
  return (
    <form
      id="toolbar-search-form"
      hidden
      onSubmit={(event) => {
        event.preventDefault();
        onSearch(event.currentTarget.querySelector('input')?.value.trim() ?? '');
        event.currentTarget.reset();
      }}
    >
      <Search size={16} aria-hidden="true" />
      <input
        id="toolbar-search"
        type="search"
        autocomplete="off"
        placeholder="Search or start a task…"
        aria-label="Search or start a task"
      />
    </form>
  );
}
