import type { PendingFeature } from '../../pending.ts';
import type { ChatActionApprovalFeature } from './chat-action-approval.ts';
import type { DebugTimingsFeature } from './debug-timings.ts';
import type {
  AnswerActionsListControllerFeature,
  MovieResponseFormatFeature,
  ResearchReportDownloadControllerFeature,
  ResultMessagesFeature,
  StructuredResultControllerFeature,
} from './result-features.ts';
import type { AnswerContentFeature } from './structured-result.ts';
import type { TaskInputFeature } from './task-input.ts';

/** What a task asks the user, and what came of it. */
export interface TasksAnswersContract {
  features: {
    answerContent: AnswerContentFeature;
    answerActionsListController: AnswerActionsListControllerFeature;
    chatActionApproval: ChatActionApprovalFeature;
    resultMessages: ResultMessagesFeature;
    taskInput: TaskInputFeature;
    taskInputInteraction: PendingFeature;
    taskWorkflowRecovery: PendingFeature;
    connectionPresentation: PendingFeature;
    structuredPreview: PendingFeature;
    structuredResultController: StructuredResultControllerFeature;
    researchReportDownloadController: ResearchReportDownloadControllerFeature;
    movieResponseFormat: MovieResponseFormatFeature;
    debugTimings: DebugTimingsFeature;
  };
}
