export { expectTurns } from './composer/expect-turns.ts';
export { writeOnPress } from './composer/press-composer.ts';
export { whenWidthChanges } from './composer/when-width-changes.ts';
export {
  agentBriefForCatalogAgent,
  agentBriefForWorkflow,
  agentNameForExecution,
} from './conversation/agent-identity.ts';
export { sharedAnswerHandlers } from './conversation/answer-handlers.ts';
export { createApproval } from './conversation/approve-action.ts';
export { showApprovedWork } from './conversation/approved-work.ts';
export { leaveUsedButton } from './conversation/leave-used-button.ts';
export { askNext, hearWaiting, isQueued } from './follow-ups.ts';
export { hasPendingTurn, isTurnWorking, turnSources } from './pending-turn.ts';
export { RUN_INTERRUPTED } from './results/workflow-recovery.ts';
export { WEBSITE_QUESTION } from './website-question.ts';
