// What the conversation beside a website shares with that of a task.
export { codexResumeCommand } from './answers/actions/codex-resume-command.ts';
export { ServiceAccessGuide } from './answers/actions/service-access-guide.tsx';
export { actionsForFile, writtenFileOf } from './answers/actions/written-file-actions.ts';
export { ActionReview } from './answers/approvals/action-review.tsx';
export { DecidedProposal } from './answers/approvals/approval-card.tsx';
export {
  type ApprovalOutcome,
  askedStep,
  askedStepOf,
  grantPendingApproval,
  reviewToken,
} from './answers/approvals/pending-approval.ts';
export { proposals, savedDecision, useProposal, withDecisions } from './answers/approvals/proposals.ts';
export { ConnectedActionReview } from './answers/connected-action-review.tsx';
export { GeneratedImage } from './answers/generated-image.tsx';
export { TaskPdfButton } from './answers/pdf/task-pdf-button.tsx';
export { TaskProgressCard } from './answers/progress/task-progress-card.tsx';
export { UiActionPlan } from './answers/progress/ui-action-plan.tsx';
export { DestinationPicker } from './answers/questions/destination-picker.tsx';
export { createPageMatching, workflowDomainMatchesPage } from './autocomplete/page-matching.ts';
export { ChatAttachmentChips } from './composer/attachment-chips.tsx';
export { AnswerUtilities } from './conversation/message/answer-utilities.tsx';
export { MarkdownBody } from './conversation/message/markdown-body.tsx';
export { MessageActions } from './conversation/message/message-actions.tsx';
export { readOut } from './conversation/message/read-out.ts';
export { ResponseIndicator } from './conversation/message/response-indicator.tsx';
export { useToldText } from './conversation/message/told-text.ts';
export { UserMessageText } from './conversation/message/user-message-text.tsx';
export { checkedExport } from './engine/turn/turn-results.ts';
export { isNextInLine, joinLine, leaveLine } from './follow-up-line.ts';
export { createResultReconciler } from './history/restore/reconcile-result.ts';
export { normalizeRestoredConversationHistory } from './history/restore/restored-conversation.ts';
export { asksInWords } from './results/asks-in-words.ts';
