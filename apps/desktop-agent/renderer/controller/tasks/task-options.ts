import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

/** Joins the menu of saved tasks with what it does. */
export function wireTaskOptions(page: PageParts): void {
  const menu = feature('taskHistoryMenu');
  const header = window.OrvanRenderer.surfaceState('taskHeader');
  menu.configure({
    onOpenNewTab: (taskId) => void page.browser.openTaskDocument(taskId),
    onCurrentMenuChange: (isOpen) =>
      header.patch('task-options-trigger', { 'aria-expanded': String(isOpen) }),
  });
  // For the task on screen it offers only the timings, until feedback about tasks can be given.
  const { task } = page.stores;
  const offer = () =>
    header.patch('task-options-trigger', { hidden: feature('debugTimings').isEnabled() !== true });
  offer();
  page.lifetime.add(task.subscribe(offer));
  page.lifetime.add(
    header.on('task-options-trigger', 'click', () =>
      menu.open({
        id: task.snapshot().currentTaskId,
        trigger: document.getElementById('task-options-trigger'),
      }),
    ),
  );
  page.lifetime.add(() => menu.dispose());
}
