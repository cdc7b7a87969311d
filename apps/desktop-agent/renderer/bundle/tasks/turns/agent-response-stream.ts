import { membersOf, textOf } from '#shared/checks.ts';
import type {
  AgentResponseStream,
  AgentResponseStreamSources,
  StreamedTurnOptions,
  StreamSurface,
} from '../../../contracts/tasks/conversation/agent-response-stream.ts';
import { historyCopy } from '../history/saving/history-copy.ts';
import { historySafeResult } from '../history/saving/history-safe-result.ts';

/** The turn whose text a surface takes, and the text it has taken last. */
interface Claim {
  readonly streamTurnId: string;
  lastText: string;
}

const POLL_MS = 250;
const UNSEEN_POLL_MS = 1_000;

/**
 * Shows answers while they are written. The same text reaches the page by two roads: the runtime pushes it on the
 * open call, and a poll asks for it, which also serves turns that another page began.
 */
export function createAgentResponseStream(sources: AgentResponseStreamSources): AgentResponseStream {
  const claims = new Map<string, Claim>();

  function claimAgentResponseTurn(threadId: string, options: StreamedTurnOptions = {}): () => boolean {
    const key = claimKey(threadId, options);
    const claim: Claim = { streamTurnId: textOf(options.streamTurnId), lastText: '' };
    claims.set(key, claim);
    return () => claims.get(key) === claim && claims.delete(key);
  }

  const stream: AgentResponseStream = {
    claimAgentResponseTurn,

    startAgentResponseStream(threadId, options = {}) {
      const release = claimAgentResponseTurn(threadId, options);
      const isWorkspace = surfaceOf(options) === 'workspace';
      let isStopped = false;
      let hasText = false;

      async function poll(): Promise<void> {
        if (isStopped) return;
        const isDone = await takeText().catch(() => false);
        if (isStopped || isDone) return;
        const isUnseen = isWorkspace && threadId !== sources.getCurrentTaskId();
        sources.setTimeout(() => void poll(), isUnseen ? UNSEEN_POLL_MS : POLL_MS);
      }

      async function takeText(): Promise<boolean> {
        const answer = await readAnswer(threadId, textOf(options.streamTurnId));
        if (isStopped || !answer) return false;
        // Why a turn was blocked is for its result to say.
        if (answer.text && answer.status !== 'blocked') {
          hasText = true;
          stream.applyAgentResponseDelta(threadId, textOf(answer.text), options);
        }
        return answer.done === true;
      }

      void poll();
      return () => {
        isStopped = true;
        release();
        return hasText;
      };
    },

    applyAgentResponseDelta(threadId, text, options = {}) {
      const claim = claims.get(claimKey(threadId, options));
      const isRepeated = !text.trim() || text === claim?.lastText;
      if (!claim || isRepeated || claim.streamTurnId !== textOf(options.streamTurnId)) return false;
      const isWorkspace = surfaceOf(options) === 'workspace';
      if (isWorkspace && isOfOlderTurn(threadId, claim)) return false;

      claim.lastText = text;
      sources.getStreamedTaskIds().add(threadId);
      if (isWorkspace) showInTask(threadId, text, options.agentName);
      if (options.browserAssistant)
        sources.showBesideWebsite({ id: threadId, lastTurnId: claim.streamTurnId }, text);
      return true;
    },

    applyAgentResponseProgress(progress, { threadId, ...options }) {
      const { type, threadId: ofThread, streamTurnId, text } = membersOf(progress);
      const isOfTurn = ofThread === threadId && textOf(streamTurnId) === textOf(options.streamTurnId);
      if (type !== 'answer_delta' || !isOfTurn) return false;
      return stream.applyAgentResponseDelta(threadId, textOf(text), options);
    },

    renderWorkspaceStreamDelta(text, agentName) {
      if (!text.trim()) return;
      const messages = sources.conversationMessages();
      const placeholder = messages.findLast(({ transient }) => transient);
      if (!placeholder) return;
      const written = {
        ...placeholder,
        state: 'streaming' as const,
        isLiveStreaming: true,
        text,
        ...(agentName && { agentName }),
      };
      sources.setConversationMessages(
        messages.map((message) => (message === placeholder ? written : message)),
      );
      if (placeholder.isLiveStreaming) return;
      // Only where it begins: whoever reads on must not be moved by what follows.
      sources.scrollConversationMessageStartIntoView(sources.messageElement(placeholder.id));
    },
  };

  /**
   * Reads the answer as far as it is written. Nothing when the runtime has no such answer, or has gone on to
   * another turn.
   */
  async function readAnswer(threadId: string, streamTurnId: string) {
    const path = `/api/agent-turn-stream/${encodeURIComponent(threadId)}` as const;
    const query = `?streamTurnId=${encodeURIComponent(streamTurnId)}`;
    const response = await sources.apiRequest(`${path}${query}`, { cache: 'no-store' });
    const answer = membersOf(await response.json());
    return response.ok && textOf(answer.streamTurnId) === streamTurnId ? answer : null;
  }

  function isOfOlderTurn(taskId: string, { streamTurnId }: Claim): boolean {
    const lastTurnId = sources.getTaskTabs().get(taskId)?.snapshot?.lastTurnId;
    return Boolean(lastTurnId) && lastTurnId !== streamTurnId;
  }

  function showInTask(taskId: string, text: string, agentName: string | undefined): void {
    const snapshot = sources
      .getTaskTabs()
      .updateSnapshot(taskId, (stored) => ({ ...stored, streamingText: text }));
    // The task's other windows do without what this one cannot tell them.
    if (snapshot) {
      sources
        .publishTaskState?.(taskId, { snapshot: historyCopy(snapshot, historySafeResult) })
        .catch(() => undefined);
    }
    if (taskId === sources.getCurrentTaskId() && sources.isTaskProjected(taskId)) {
      stream.renderWorkspaceStreamDelta(text, agentName);
    }
  }

  return Object.freeze(stream);
}

function claimKey(threadId: string, surface: StreamSurface): string {
  return `${threadId}\0${surfaceOf(surface)}`;
}

function surfaceOf({ workspace, browserAssistant }: StreamSurface): string {
  if (workspace) return 'workspace';
  return browserAssistant ? 'browser-assistant' : 'unknown';
}
