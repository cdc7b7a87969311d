import { resumableTask } from '../../planner/retained-task.ts';
import type { AgentTurnOptions, TurnCallbacks } from '../core/types.ts';
import type { PreparedTurn } from './prepare-turn.ts';

/** Everything the core is told of a turn. */
export function coreOptions(
  { turn, inputs, browser, workflows, followed, evidenceCache, destinations }: PreparedTurn,
  rootDir: string,
  callbacks: TurnCallbacks,
): AgentTurnOptions {
  const { request, threadId, privateSession } = turn;
  const { threadState, personalAgent, ...told } = inputs;
  return {
    ...told,
    ...browser,
    ...destinations,
    ...callbacks,
    rootDir,
    threadId,
    personalAgentProfile: personalAgent?.profile ?? null,
    pendingTask: threadState.pendingTask && resumableTask(threadState.pendingTask),
    evidenceCache,
    activeBrowserUrl: followed?.replay?.url ?? inputs.activeBrowserUrl,
    savedWorkflows: workflows.offered,
    connectionSelection:
      request.continuation === 'connection_setup_complete' ? request.connectionSelection : null,
    nativeWorkspace: request.continuation === 'native_setup_complete' ? request.nativeWorkspace : null,
    inlineJiraCredential: privateSession ? null : inputs.inlineJiraCredential,
    inlineExecutionContext: privateSession ? null : inputs.inlineExecutionContext,
  };
}
