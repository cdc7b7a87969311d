import { isOneOf, type JsonRecord, membersOf } from '#shared/checks.ts';
import type { ConnectionSelection } from '#shared/turns/request.ts';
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
    conversationAttachments: threadState.attachments,
    pendingTask: threadState.pendingTask,
    evidenceCache,
    activeBrowserUrl: followed?.replay?.url ?? inputs.activeBrowserUrl,
    savedWorkflows: workflows.offered,
    connectionSelection: readConnectionSelection(request, inputs.continuation),
    nativeWorkspace: readNativeWorkspace(request, inputs.continuation),
    inlineJiraCredential: privateSession ? null : inputs.inlineJiraCredential,
    inlineExecutionContext: privateSession ? null : inputs.inlineExecutionContext,
  };
}

type Continuation = AgentTurnOptions['continuation'];

function readConnectionSelection(
  request: JsonRecord,
  continuation: Continuation,
): ConnectionSelection | null {
  if (continuation !== 'connection_setup_complete') return null;
  const { connectionId, hosting, status } = membersOf(request.connectionSelection);
  return {
    connectionId: typeof connectionId === 'string' ? connectionId.slice(0, 80) : null,
    hosting: hosting === 'wordpress_com' ? hosting : null,
    status: isOneOf(status, ['draft', 'publish'] as const) ? status : null,
  };
}

function readNativeWorkspace({ nativeWorkspace }: JsonRecord, continuation: Continuation): string | null {
  const isGiven = continuation === 'native_setup_complete' && typeof nativeWorkspace === 'string';
  return isGiven && nativeWorkspace.length <= 4096 ? nativeWorkspace : null;
}
