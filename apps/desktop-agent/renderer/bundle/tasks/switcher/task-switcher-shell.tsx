import { SurfaceElement } from '../../core/surface-element.tsx';

/** The rail of recent tasks, before it is filled. */
export function TaskSwitcherShell() {
  return (
    <SurfaceElement
      surface="taskSwitcher"
      as="aside"
      id="task-switcher"
      className="task-switcher"
      data-workspace-slot="navigation"
      aria-label="Task conversations"
      hidden
    >
      <div id="task-switcher-chrome-root" />
      <SurfaceElement surface="taskSwitcher" as="ul" id="task-switcher-list" className="task-switcher-list" />
    </SurfaceElement>
  );
}
