import type { TasksContract } from '../../contracts/tasks/contract.ts';
import { publish } from '../../page/publish.ts';
import * as resultPolicy from '../../page/results/result-policy.ts';
import type { BundleArea } from '../core/bundle-area.tsx';
import { feature } from '../core/registry.ts';
import { tasksAnswersArea } from './answers/area.ts';
import { tasksComposerArea } from './composer/area.ts';
import { tasksConversationArea } from './conversation/area.ts';
import { duration } from './displays/duration.ts';
import { performedStepsBuilder } from './displays/performed-steps-builder.ts';
import { bindSelectedTaskPhasePresentation } from './displays/phase-presentation.ts';
import { createPlanPresentation } from './displays/plan-presentation.ts';
import { performedSteps, plan } from './displays/result-steps.tsx';
import { createTaskProgress } from './displays/task-progress.ts';
import { TaskUtilities } from './displays/task-utilities.tsx';
import { workingActivity } from './displays/working-activity.tsx';
import { createTaskExecutionController } from './engine/create-task-execution-controller.ts';
import { createFollowUpQueue } from './follow-up-queue.ts';
import { createBillingResultResolver } from './results/billing-result-resolver.ts';
import { executionFallback } from './results/execution-fallback.ts';
import {
  claimPreTaskLaunch,
  finishPreTaskLaunch,
  isCurrentPreTaskLaunch,
} from './session/pre-task-launch.ts';
import { PRESENTATION_CLASSES, setTaskPresentation } from './session/presentation-flags.ts';
import { taskHasPendingTurn, taskPhaseSnapshot } from './session/task-phase.ts';
import { createTaskSessionState } from './session/task-session-state.ts';
import { bindDraftPresentation, createTaskViewHandles } from './session/task-view-handles.ts';
import { TaskHeader } from './task-header.tsx';
import './task-page.css';
import './displays/working-activity.css';

export const tasksArea: BundleArea<TasksContract> = {
  rooms: [tasksComposerArea, tasksConversationArea, tasksAnswersArea],
  features: {
    taskExecution: () => ({
      createState: createTaskSessionState,
      createView: (page: Document) => createTaskViewHandles(page, feature('announcements').control),
      createController: createTaskExecutionController,
      bindDraftPresentation,
      presentationClasses: Object.values(PRESENTATION_CLASSES),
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
      resultPolicy: { ...resultPolicy },
    }),
    taskProgress: () => ({ createController: createTaskProgress }),
    plan: () => plan,
    performedSteps: () => performedSteps,
    performedStepsBuilder: () => performedStepsBuilder,
    duration: () => duration,
    workingActivity: () => workingActivity,
  },
  islands: { 'task-header': TaskHeader, 'task-utilities': TaskUtilities },
  start: () => publish('OrvanExecutionFallback', executionFallback),
};
