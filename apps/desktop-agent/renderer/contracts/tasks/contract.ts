import type { TasksAnswersContract } from './answers/contract.ts';
import type {
  DurationFeature,
  PerformedStepsBuilderFeature,
  PerformedStepsFeature,
  PlanFeature,
  WorkingActivityFeature,
} from './answers/result-features.ts';
import type { TasksComposerContract } from './composer/contract.ts';
import type { TasksConversationContract } from './conversation/contract.ts';
import type { TaskExecutionFeature } from './task-execution.ts';
import type { TaskProgressFeature } from './task-progress.ts';

/** Running a task and showing how it goes. */
export interface TasksContract {
  features: {
    taskExecution: TaskExecutionFeature;
    taskProgress: TaskProgressFeature;
    plan: PlanFeature;
    performedSteps: PerformedStepsFeature;
    performedStepsBuilder: PerformedStepsBuilderFeature;
    duration: DurationFeature;
    workingActivity: WorkingActivityFeature;
  };
  surfaces: {
    taskHeader:
      | 'header-new-task'
      | 'header-back-label'
      | 'task-agent-name'
      | 'task-title'
      | 'task-options-trigger'
      | 'task-chat-collapse'
      | 'task-state'
      | 'task-private-indicator'
      | 'started-at'
      | 'duration'
      | 'runtime-state';
    'task-result':
      | 'working-activity'
      | 'debug-timings'
      | 'details'
      | 'output'
      | 'plan-heading'
      | 'plan'
      | 'plan-count'
      | 'plan-view-edit'
      | 'plan-block'
      | 'performed-block'
      | 'performed-steps';
  };
}

/** The area with its inner rooms. */
export type TasksContracts =
  TasksContract | TasksComposerContract | TasksConversationContract | TasksAnswersContract;
