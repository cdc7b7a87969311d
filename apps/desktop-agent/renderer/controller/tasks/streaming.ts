import type { StreamingOperations } from '../../contracts/page-operations.ts';

const notFollowed = () => () => false;
const nothing = () => undefined;

/** Answers appear whole until their stream moves in. */
export function createStreaming(): StreamingOperations {
  return Object.freeze({
    startAgentResponseStream: notFollowed,
    claimAgentResponseTurn: notFollowed,
    applyAgentResponseProgress: nothing,
    applyAgentResponseDelta: nothing,
    renderLiveExecutionProgress: nothing,
    resumeServiceExecution: nothing,
  });
}
