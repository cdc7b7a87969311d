import type { TaskLifecycleOperations } from '../../contracts/tasks/operations.ts';
import type { PageParts } from '../page-parts.ts';
import { settleEndedTask } from './conversation/decided-proposals.ts';
import { createPageInteractions } from './page-interactions.ts';
import type { TaskPresentation } from './task-presentation.ts';

export function createTaskLifecycle(
  page: PageParts,
  presentation: TaskPresentation,
): TaskLifecycleOperations {
  return Object.freeze({
    ...createPageInteractions(page),
    captureTaskOutput: (taskId?: string | null) => page.outputs.capture(taskId),
    drainQueuedFollowUps(taskId?: string | null) {
      if (taskId) settleEndedTask(page, taskId);
      return page.followUps.drain(taskId);
    },
    setCurrentTaskPresentation: presentation.setCurrentTaskPresentation,
    taskPresentationContract: presentation.taskPresentationContract,
    currentTaskPresentationContract: presentation.currentTaskPresentationContract,
  });
}
