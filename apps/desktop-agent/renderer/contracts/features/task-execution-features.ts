import type { PendingFeature } from './pending-feature.ts';
import type { TaskExecutionFeature } from './task-execution.ts';

/** Running a task and showing how it goes and what came out. */
export interface TaskExecutionFeatures {
  taskExecution: TaskExecutionFeature;
  taskInput: PendingFeature;
  taskInputInteraction: PendingFeature;
  taskProgress: PendingFeature;
  plan: PendingFeature;
  performedSteps: PendingFeature;
  performedStepsBuilder: PendingFeature;
  duration: PendingFeature;
  workingActivity: PendingFeature;
  taskWorkflowRecovery: PendingFeature;
  connectionPresentation: PendingFeature;
  resultMessages: PendingFeature;
  structuredPreview: PendingFeature;
  structuredResultController: PendingFeature;
  answerActionsListController: PendingFeature;
  researchReportDownloadController: PendingFeature;
  movieResponseFormat: PendingFeature;
  cookieControlsTask: PendingFeature;
  formAssistanceTask: PendingFeature;
  writingAgentTask: PendingFeature;
}
