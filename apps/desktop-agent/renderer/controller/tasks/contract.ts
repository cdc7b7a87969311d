export { agentNameForExecution } from './conversation/agent-identity.ts';
export { sharedAnswerHandlers } from './conversation/answer-handlers.ts';
export { askNext } from './follow-ups.ts';

export { turnSources } from './pending-turn.ts';

/** What a message that has only attachments says. */
export const FILES_ONLY_MESSAGE = 'Please answer using the attached files.';
