import { CircleDot, Zap } from 'lucide-preact';
import { useState } from 'preact/hooks';
import { Button } from '../../core/controls/button.tsx';
import { useObservableStore } from '../../core/observable-store.ts';
import { ExpandButton } from '../expand-button.tsx';
import { useSteadyRows } from './steady-rows.ts';
import { TodoSummaryItem } from './todo-cards.tsx';
import { todoQueue } from './todo-queue.ts';
import { computeTodoGroups } from './todo-view.ts';

/** The first of the user's tasks at a glance, once there are any. */
export function HomeTasksCard() {
  const [isExpanded, setExpanded] = useState(true);
  const { todos, handlers } = useObservableStore(todoQueue);
  const { all, completed, summary } = computeTodoGroups(todos);
  const { rows, list } = useSteadyRows(all);
  if (todos.length === 0) return null;
  const percent = Math.round((100 * completed.length) / all.length);
  return (
    <section className="ui-card home-context-card home-focus-card" aria-label="Tasks">
      <header>
        <CircleDot size={16} aria-hidden="true" />
        <h2>Tasks</h2>
        <small id="home-task-count">{all.length}</small>
        <ExpandButton
          id="home-task-expand"
          controls="home-task-list"
          subject="tasks"
          isExpanded={isExpanded}
          onToggle={() => setExpanded(!isExpanded)}
        />
      </header>
      <p id="home-focus-copy">{summary}</p>
      <div
        className="home-focus-progress"
        role="progressbar"
        aria-label="Task completion progress"
        aria-valuenow={percent}
      >
        <span style={{ width: `${percent}%` }} />
      </div>
      <ul {...list} id="home-task-list" className="todo-list" hidden={!isExpanded}>
        {rows.slice(0, 3).map((todo) => (
          <TodoSummaryItem key={todo.id} todo={todo} />
        ))}
      </ul>
      <footer>
        <small id="home-focus-meta">
          {completed.length} of {all.length} completed
        </small>
        <Button id="home-focus-tasks" size="compact" onClick={() => handlers?.startTask()}>
          <Zap size={14} aria-hidden="true" />
          Start a task
        </Button>
      </footer>
    </section>
  );
}
