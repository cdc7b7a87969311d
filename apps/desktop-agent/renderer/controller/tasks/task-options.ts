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
  // For the task on screen it has nothing to offer until feedback about tasks can be given.
  header.patch('task-options-trigger', { hidden: true });
  page.lifetime.add(() => menu.dispose());
}
