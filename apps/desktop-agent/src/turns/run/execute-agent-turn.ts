import type { AgentTurnResult, AgentTurnServerState } from '#shared/turns/result.ts';
import { throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import { withResponseDeltaHandler } from '../../hosted/ai/scope/answer-snapshots.ts';
import { withAITaskScope } from '../../hosted/ai/scope/task-scope.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import type { AgentTurnOptions } from '../core/types.ts';
import { redactInlineExecutionSecrets } from '../redaction/inline-secrets.ts';
import { redactSensitiveText } from '../redaction/sensitive-text.ts';
import { createAnswerStream } from './answer-stream.ts';
import { passHostedAccessGate } from './hosted-access-gate.ts';
import type { Turn } from './turn.ts';

/** What came of a turn, ready to be settled. */
export interface TurnOutcome {
  readonly result: AgentTurnResult;
  /** What the stream of the answer ends with, when it isn't the answer itself. */
  readonly text?: string;
  /** What the thread holds afterwards; absent when the turn ended before it did anything. */
  readonly thread?: Pick<AgentTurnServerState, 'hasPendingTask' | 'hasEvidenceCache'>;
  /** What need not hold the reply up. */
  readonly afterwards?: () => void;
}

/** Everything between the acceptance of a turn and its end. */
export function createTurnBody(services: RuntimeServices): (turn: Turn) => Promise<TurnOutcome> {
  const { agentTurnCore, billing, browser, rootDir } = services;

  return async (turn) => {
    const gate = await passHostedAccessGate(turn, services);
    if ('refusal' in gate) return { result: gate.refusal };
    const { evidenceCache, pendingTask } = await turn.thread.snapshot();
    const message = redactSensitiveText(redactInlineExecutionSecrets(turn.request.message)).trim();
    const options: AgentTurnOptions = {
      rootDir,
      threadId: turn.threadId,
      message,
      conversationMessages: [],
      personalAgentProfile: null,
      chatAttachments: [],
      conversationAttachments: [],
      pendingTask,
      evidenceCache,
      continuation: null,
      connectionSelection: null,
      nativeWorkspace: null,
      resolveRuntime: browser.getRuntime,
      activeBrowserUrl: null,
      activeBrowserPage: null,
      activePageContext: false,
      sourceWebsiteUrl: null,
      screenContext: null,
      goalEffect: null,
      providerRouteChoice: null,
      responseMode: 'display',
      applicationFill: false,
      launchContext: null,
      preferredMusicService: null,
      savedApps: [],
      savedWorkflows: [],
      apiConnections: [],
      inlineJiraCredential: null,
      inlineExecutionContext: null,
      withBrowserProfileLock: (work) => work(),
      withBrowserPageLock: (_page, work) => work(),
      captureStableBrowserPage: (_page, read) => read(),
      replaySavedWorkflow: async () => null,
      resolveGenericBrowserTurn: null,
      resumeConnectedProviderTurn: null,
      canonicalActionRunner: null,
    };
    const result = await withAITaskScope(turn.turnId, () =>
      billing.withAskBillingSession(() =>
        withResponseDeltaHandler(createAnswerStream(turn, services).show, () =>
          agentTurnCore.runAgentTurn(null, options),
        ),
      ),
    );
    throwIfRequestCancelled(turn.signal);
    return { result, thread: { hasPendingTask: false, hasEvidenceCache: false } };
  };
}
