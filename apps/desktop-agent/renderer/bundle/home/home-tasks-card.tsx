import { CircleDot, Zap } from 'lucide-preact';
import { useState } from 'preact/hooks';
import { brandText } from '../core/brand-text.ts';
import { SurfaceButton } from '../core/surface-button.tsx';
import { SurfaceElement } from '../core/surface-element.tsx';
import { surfaceState } from '../core/surface-state.ts';
import { useSubscription } from '../core/use-subscription.ts';
import { ExpandButton } from './expand-button.tsx';

/** The first of the user's tasks at a glance, once there are any. */
export function HomeTasksCard() {
  const [isExpanded, setExpanded] = useState(true);
  const tasks = surfaceState('home-tasks');
  const count = useSubscription(
    (listener) => tasks.subscribe('home-task-count', listener),
    () => Number(tasks.get('home-task-count').children ?? 0),
    [tasks],
  );
  return (
    <section className="ui-card home-context-card home-focus-card" aria-label="Tasks" hidden={count === 0}>
      <header>
        <CircleDot size={16} aria-hidden="true" />
        <h2>Tasks</h2>
        <SurfaceElement surface="home-tasks" as="small" id="home-task-count">
          0
        </SurfaceElement>
        <ExpandButton
          id="home-task-expand"
          controls="home-task-list"
          subject="tasks"
          isExpanded={isExpanded}
          onToggle={() => setExpanded(!isExpanded)}
        />
      </header>
      <SurfaceElement surface="home-tasks" as="p" id="home-focus-copy">
        No delegated tasks yet
      </SurfaceElement>
      <div
        className="home-focus-progress"
        role="progressbar"
        aria-label="Task completion progress"
        aria-describedby="home-focus-meta"
      >
        <SurfaceElement surface="home-tasks" as="span" id="home-focus-progress" style={{ width: '0%' }} />
      </div>
      <SurfaceElement
        surface="home-tasks"
        as="ul"
        id="home-task-list"
        className="home-task-list"
        aria-label="Tasks"
        hidden={!isExpanded}
      >
        <li>{brandText('Tasks you give {{BRAND_NAME}} will appear here.')}</li>
      </SurfaceElement>
      <footer>
        <SurfaceElement surface="home-tasks" as="small" id="home-focus-meta">
          {brandText('Tasks you give {{BRAND_NAME}} will appear here')}
        </SurfaceElement>
        <SurfaceButton
          surface="home-tasks"
          id="home-focus-tasks"
          className="ui-button ui-button--secondary ui-button--compact home-task-open"
        >
          <Zap size={14} aria-hidden="true" />
          Start a task
        </SurfaceButton>
      </footer>
    </section>
  );
}
