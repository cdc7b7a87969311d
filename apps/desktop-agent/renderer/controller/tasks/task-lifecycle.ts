import type { TaskLifecycleOperations } from '../../contracts/page-operations.ts';
import type { PageParts } from '../page-parts.ts';
import type { TaskPresentation } from './task-presentation.ts';

export function createTaskLifecycle(
  page: PageParts,
  presentation: TaskPresentation,
): TaskLifecycleOperations {
  return Object.freeze({
    // Nothing interrupts a task to ask something yet, and nothing writes to one that is not on screen.
    captureTaskOutput: () => null,
    clearTaskInteractions: () => undefined,
    deactivateTaskInteractionSurface: () => undefined,
    renderInlineTaskApproval: () => undefined,
    drainQueuedFollowUps: (taskId?: string | null) => page.followUps.drain(taskId),
    setCurrentTaskPresentation: presentation.setCurrentTaskPresentation,
    taskPresentationContract: presentation.taskPresentationContract,
    currentTaskPresentationContract: presentation.currentTaskPresentationContract,
  });
}
