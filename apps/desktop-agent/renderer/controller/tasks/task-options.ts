import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

/** Joins the menu of the task on screen and of saved tasks with what it does. */
export function wireTaskOptions(page: PageParts): void {
  const menu = feature('taskHistoryMenu');
  const header = window.OrvanRenderer.surfaceState('taskHeader');
  menu.configure({
    onOpenNewTab: (taskId) => void page.browser.openTaskDocument(taskId),
    onFeedback: (taskId) => void page.settings.giveTaskFeedback(taskId),
    onCurrentMenuChange: (isOpen) =>
      header.patch('task-options-trigger', { 'aria-expanded': String(isOpen) }),
  });
  page.lifetime.add(
    header.on('task-options-trigger', 'click', () =>
      menu.open({
        id: page.stores.task.snapshot().currentTaskId,
        trigger: document.getElementById('task-options-trigger'),
      }),
    ),
  );
  page.lifetime.add(() => menu.dispose());
  void offerDebugTimings();
}

/** Lists the debug timings in the menus of a local build. */
async function offerDebugTimings(): Promise<void> {
  const info = await window.orvanBrowser?.getAppInfo?.().catch(() => null);
  feature('debugTimings').setVisible(info?.environment === 'local');
}
