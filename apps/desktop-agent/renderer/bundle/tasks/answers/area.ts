import type { TasksAnswersContract } from '../../../contracts/tasks/answers/contract.ts';
import { createAnswerActions } from '../../../page/results/answer-actions.ts';
import { formatMovieResponseForDisplay } from '../../../page/results/movie-table.ts';
import { createStructuredResults } from '../../../page/results/structured-models.ts';
import type { BundleArea } from '../../core/bundle-area.tsx';
import { createDebugTimings } from '../displays/debug-timings.tsx';
import { resultMessages } from '../results/result-messages.ts';
import { createResearchReportDownload } from './actions/research-report.ts';
import { answerContent } from './answer-content.ts';
import { createGrantPermissionAndRetry } from './approvals/approve-in-conversation.ts';
import { createPageChatApproval } from './approvals/page-chat-approval.ts';
import { proposals } from './approvals/proposals.ts';
import { connectionPresentation } from './connection-presentation.ts';
import { createTaskInputFeature } from './questions/task-input.tsx';
import { createTaskInputInteraction } from './questions/task-input-interaction.ts';
import { structuredPreview } from './structured/structured-preview.tsx';

export const tasksAnswersArea: BundleArea<TasksAnswersContract> = {
  features: {
    answerContent: () => answerContent,
    answerActionsListController: () => ({ init: createAnswerActions }),
    chatActionApproval: () => ({ createGrantPermissionAndRetry }),
    pageChatApproval: createPageChatApproval,
    proposals: () => proposals,
    resultMessages: () => resultMessages,
    taskInput: () => createTaskInputFeature(document.getElementById('task-input')),
    taskInputInteraction: () => ({ create: createTaskInputInteraction }),
    connectionPresentation: () => connectionPresentation,
    debugTimings: () => createDebugTimings(),
    structuredPreview: () => structuredPreview,
    structuredResultController: () => ({ init: createStructuredResults }),
    researchReportDownloadController: () => ({ init: createResearchReportDownload }),
    movieResponseFormat: () => ({ formatMovieResponseForDisplay }),
  },
};
