import type { TaskInputOptions } from '../../contracts/tasks/answers/task-input.ts';
import type { TaskViewOperations } from '../../contracts/tasks/operations.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { renderObservations } from './results/observations.ts';
import { type TaskPresentation, taskRouteForResult } from './task-presentation.ts';
import { createTaskProgress } from './task-progress.ts';
import { createViewportPosition } from './viewport-position.ts';

const COMPOSER_HEIGHT = 168;

export interface TaskChrome
  extends Pick<TaskViewOperations, 'showHistoryTaskChrome' | 'closeHistoryTaskChrome' | 'goOnTyping'> {}

/** How the task on screen looks, and the fields around it. */
export function createTaskView(
  page: PageParts,
  presentation: TaskPresentation,
  chrome: TaskChrome,
): TaskViewOperations {
  const { workspace } = page.stores;
  const layout = feature('composerLayout').create();
  page.lifetime.add(() => layout.dispose());
  const resizer = (fieldId: string, formId: string) => {
    const field = document.querySelector<HTMLTextAreaElement>(`#${fieldId}`);
    const form = document.getElementById(formId);
    return () => layout.resize(field, form, COMPOSER_HEIGHT);
  };

  const viewport = createViewportPosition(page.stores, page.lifetime);
  const resizeFollowup = resizer('command', 'command-form');

  return Object.freeze({
    ...presentation,
    ...chrome,
    ...viewport,
    ...createTaskProgress(page, presentation),
    taskRouteForResult,
    resizeHomeComposer: resizer('start-command', 'start-command-form'),
    resizeFollowupComposer: () => viewport.keepInView(resizeFollowup),
    setPrimaryNavigation: (destination: string) => void workspace.setPrimaryNavigation(destination),
    setTodoQueueCollapsed: (collapsed: boolean) => void workspace.setTodoQueueCollapsed(collapsed),
    setTaskSwitcherVisible(isVisible: boolean) {
      feature('taskSwitcher').setVisible(isVisible);
      page.browser.syncWorkspaceLayout();
    },
    renderObservations,
    renderJobSearchChat: (state: unknown, statusOverride?: string) =>
      page.jobSearch.render(state, { statusOverride }),
    syncTaskInputPresentation: (options?: TaskInputOptions) => page.taskQuestions.syncPresentation(options),
  });
}
