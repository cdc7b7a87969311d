import type { TaskExecutionFeature } from '../../contracts/features/task-execution.ts';
import { publish } from '../../page/publish.ts';
import { registerFeature, registry } from '../core/registry.ts';
import { bindSelectedTaskPhasePresentation } from './displays/phase-presentation.ts';
import { createPlanPresentation } from './displays/plan-presentation.ts';
import { createTaskExecutionController } from './engine/create-task-execution-controller.ts';
import { taskComposer } from './follow-up-notice.ts';
import { createFollowUpQueue } from './follow-up-queue.ts';
import { createBillingResultResolver } from './results/billing-result-resolver.ts';
import { executionFallback } from './results/execution-fallback.ts';
import { resultMessages } from './results/result-messages.ts';
import { resultPolicy } from './results/result-policy.ts';
import {
  claimPreTaskLaunch,
  finishPreTaskLaunch,
  isCurrentPreTaskLaunch,
} from './session/pre-task-launch.ts';
import { setTaskPresentation } from './session/presentation-flags.ts';
import { taskHasPendingTurn, taskPhaseSnapshot } from './session/task-phase.ts';
import { createTaskSessionState } from './session/task-session-state.ts';
import { bindDraftPresentation, createTaskViewHandles } from './session/task-view-handles.ts';

const taskExecution: TaskExecutionFeature = Object.freeze({
  createState: createTaskSessionState,
  createView: (page: Document) => createTaskViewHandles(page, registry.getFeature('announcements')?.control),
  createController: createTaskExecutionController,
  bindDraftPresentation,
  setTaskPresentation,
  taskHasPendingTurn,
  taskPhaseSnapshot,
  claimPreTaskLaunch,
  finishPreTaskLaunch,
  isCurrentPreTaskLaunch,
  createFollowUpQueue,
  createPlanPresentation,
  bindSelectedTaskPhasePresentation,
  createBillingResultResolver,
  resultPolicy,
});

registerFeature('taskExecution', taskExecution);
registerFeature('taskComposer', taskComposer);
registerFeature('resultMessages', resultMessages);
publish('OrvanExecutionFallback', executionFallback);
