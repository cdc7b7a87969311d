import type { TasksAnswersContract } from '../../../contracts/tasks/answers/contract.ts';
import { type BundleArea, stub } from '../../core/bundle-area.tsx';
import { createDebugTimings } from '../displays/debug-timings.tsx';
import { resultMessages } from '../results/result-messages.ts';
import { createAnswerActions } from './actions/answer-actions.ts';
import { answerContent } from './answer-content.ts';
import { createGrantPermissionAndRetry } from './approvals/approve-in-conversation.ts';

export const tasksAnswersArea: BundleArea<TasksAnswersContract> = {
  features: {
    answerContent: () => answerContent,
    answerActionsListController: () => ({ init: createAnswerActions }),
    chatActionApproval: () => ({ createGrantPermissionAndRetry }),
    resultMessages: () => resultMessages,
    taskInput: stub,
    taskInputInteraction: stub,
    taskWorkflowRecovery: stub,
    connectionPresentation: stub,
    structuredPreview: stub,
    structuredResultController: stub,
    researchReportDownloadController: stub,
    movieResponseFormat: stub,
    debugTimings: () => createDebugTimings(),
  },
};
