export { expectTurns } from './composer/expect-turns.ts';
export {
  agentBriefForCatalogAgent,
  agentBriefForWorkflow,
  agentNameForExecution,
} from './conversation/agent-identity.ts';
export { sharedAnswerHandlers } from './conversation/answer-handlers.ts';
export { askNext } from './follow-ups.ts';
export { hasPendingTurn, isTurnWorking, turnSources } from './pending-turn.ts';
export { WEBSITE_QUESTION } from './website-question.ts';

/** What a message that has only attachments says. */
export const FILES_ONLY_MESSAGE = 'Please answer using the attached files.';
