/*
 * Puts the features that run a task next to those that show its progress and its outcome. Running,
 * input and progress each bring an interface from their own module, ten more come from
 * `result-features.ts`, and the remaining seven are `PendingFeature`.
 */
import type { PendingFeature } from './pending-feature.ts';
import type {
  AnswerActionsListControllerFeature,
  DurationFeature,
  MovieResponseFormatFeature,
  PerformedStepsBuilderFeature,
  PerformedStepsFeature,
  PlanFeature,
  ResearchReportDownloadControllerFeature,
  ResultMessagesFeature,
  StructuredResultControllerFeature,
  WorkingActivityFeature,
} from './result-features.ts';
import type { TaskExecutionFeature } from './task-execution.ts';
import type { TaskInputFeature } from './task-input.ts';
import type { TaskProgressFeature } from './task-progress.ts';

/** Running a task and showing how it goes and what came out. */
export interface TaskExecutionFeatures {
  taskExecution: TaskExecutionFeature;
  /**
   * Its `submitText` may return undefined as well as false, so a caller should treat a typed
   * message as used up only when the answer is true.
   */
  taskInput: TaskInputFeature;
  taskInputInteraction: PendingFeature;
  /**
   * Offers a factory and not a running display: whoever calls `createController` holds the
   * controller it returns and has its `dispose` to call at the end.
   */
  taskProgress: TaskProgressFeature;
  plan: PlanFeature;
  performedSteps: PerformedStepsFeature;
  performedStepsBuilder: PerformedStepsBuilderFeature;
  duration: DurationFeature;
  workingActivity: WorkingActivityFeature;
  taskWorkflowRecovery: PendingFeature;
  connectionPresentation: PendingFeature;
  resultMessages: ResultMessagesFeature;
  structuredPreview: PendingFeature;
  structuredResultController: StructuredResultControllerFeature;
  answerActionsListController: AnswerActionsListControllerFeature;
  researchReportDownloadController: ResearchReportDownloadControllerFeature;
  movieResponseFormat: MovieResponseFormatFeature;
  cookieControlsTask: PendingFeature;
  formAssistanceTask: PendingFeature;
  writingAgentTask: PendingFeature;
}
