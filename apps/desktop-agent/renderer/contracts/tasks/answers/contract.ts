import type { ChatActionApprovalFeature, PageChatApprovalFeature } from './chat-action-approval.ts';
import type { DebugTimingsFeature } from './debug-timings.ts';
import type { ProposalsFeature } from './proposals.ts';
import type {
  AnswerActionsListControllerFeature,
  ConnectionPresentationFeature,
  MovieResponseFormatFeature,
  ResearchReportDownloadControllerFeature,
  ResultMessagesFeature,
  StructuredResultControllerFeature,
} from './result-features.ts';
import type { AnswerContentFeature, StructuredPreviewFeature } from './structured-result.ts';
import type { TaskInputFeature, TaskInputInteractionFeature } from './task-input.ts';

/** What a task asks the user, and what came of it. */
export interface TasksAnswersContract {
  features: {
    answerContent: AnswerContentFeature;
    answerActionsListController: AnswerActionsListControllerFeature;
    chatActionApproval: ChatActionApprovalFeature;
    pageChatApproval: PageChatApprovalFeature;
    proposals: ProposalsFeature;
    resultMessages: ResultMessagesFeature;
    taskInput: TaskInputFeature;
    taskInputInteraction: TaskInputInteractionFeature;
    connectionPresentation: ConnectionPresentationFeature;
    structuredPreview: StructuredPreviewFeature;
    structuredResultController: StructuredResultControllerFeature;
    researchReportDownloadController: ResearchReportDownloadControllerFeature;
    movieResponseFormat: MovieResponseFormatFeature;
    debugTimings: DebugTimingsFeature;
  };
}
