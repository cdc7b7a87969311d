export { expectTurns } from './composer/expect-turns.ts';
export { writeOnPress } from './composer/press-composer.ts';
export {
  agentBriefForCatalogAgent,
  agentBriefForWorkflow,
  agentNameForExecution,
} from './conversation/agent-identity.ts';
export { sharedAnswerHandlers } from './conversation/answer-handlers.ts';
export { askNext, FILES_ONLY_MESSAGE } from './follow-ups.ts';
export { hasPendingTurn, isTurnWorking, turnSources } from './pending-turn.ts';
export { WEBSITE_QUESTION } from './website-question.ts';
