import { textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { createStoppedTaskResult, stoppedAnswer } from '#shared/tasks/stopped-result.ts';
import { withTakenBack } from '#shared/tasks/unsent-text.ts';
import type { SavedMessage } from '#shared/turns/history.ts';
import type { AgentBuilderChat, AskTask } from '../../../contracts/ask/session.ts';
import { feature } from '../../core/registry.ts';
import { filledFields, unsentForms } from '../../core/unsent-fields.ts';
import { userMessageIdFor } from '../../core/user-message-id.ts';
import type { PageThreadSources } from '../conversations/page-threads.ts';

const THREAD = 'agent-builder:';
const AGENT_BUILDER_ASSISTANT_WELCOME =
  'Tell me what you want this agent to do, who it is for, or how it should behave. Every message you send here updates the Agent Builder details beside this chat, and you can edit those fields directly at any time.';

type DraftMessages = Parameters<AgentBuilderChat['showAgentBuilderDraft']>[1];

/** Beside the Agent Builder, Ask edits the draft of an agent: it runs no agent turn, and saves no task. */
export function createAgentBuilderChat({ view, threads }: PageThreadSources): AgentBuilderChat {
  /** Ends every turn that is at work now. */
  let stopping = new AbortController();

  /** What was sent and is not answered, the oldest first. */
  let asked: readonly string[] = [];
  let kept: { readonly threadId: string; readonly written: string } | undefined;

  /** Keeps with the draft what is typed, and what no answer has come to, also when the application ends. */
  function keep(): void {
    const { threadId, draft } = threads.get(view.viewId());
    const fields = { asked: asked.join('\n\n'), draft };
    const written = JSON.stringify(fields);
    if (threadId !== kept?.threadId || written === kept.written) return;
    kept = { threadId, written };
    unsentForms.keep(threadId, filledFields(fields));
  }
  threads.subscribe(keep);

  async function putBack(threadId: string, agentThread: string): Promise<void> {
    const left = await unsentForms.read(threadId);
    const beforeSave = agentThread ? await unsentForms.read(agentThread) : {};
    const viewId = view.viewId();
    const thread = threads.get(viewId);
    if (thread.threadId !== threadId || kept?.threadId === threadId) return;
    kept = { threadId, written: '' };
    // Its answer may have come after the page had gone.
    const answered = thread.messages.findLast(({ role }) => role === 'user')?.text;
    const { asked: sent = '', draft = '' } = left;
    const wasAnswered = answered !== undefined && sent.endsWith(answered);
    const fromBefore = [beforeSave.asked ?? '', beforeSave.draft ?? ''];
    const earlier = [...fromBefore, wasAnswered ? '' : sent, draft].filter(Boolean);
    // Whoever has begun to write again goes on at the end.
    threads.patch(viewId, { draft: withTakenBack(earlier, thread.draft) });
    if (fromBefore.some(Boolean)) unsentForms.keep(agentThread, {});
  }

  return {
    showAgentBuilderDraft(draftId, messages, agentId) {
      const threadId = THREAD + draftId;
      const viewId = view.viewId();
      threads.patch(viewId, {
        threadId,
        startedAt: new Date().toISOString(),
        task: null,
        messages: agentBuilderAssistantMessages(messages),
      });
      void putBack(threadId, agentId ? THREAD + agentId : '');
    },

    leaveAgentBuilderDraft(agentId) {
      const viewId = view.viewId();
      const threadId = THREAD + agentId;
      asked = [withTakenBack(asked, threads.get(viewId).draft)].filter(Boolean);
      // What was being said comes only once it is written down.
      kept = { threadId, written: '' };
      threads.patch(viewId, { threadId, draft: '' });
    },

    async runAgentBuilderAssistant(message) {
      const agents = feature('personalAgents');
      const draftId = agents.snapshot()?.activeDraft?.id;
      if (!draftId) return;
      const viewId = view.viewId();
      const thread = threads.get(viewId);
      const task: AskTask = {
        id: thread.threadId || THREAD + draftId,
        lastTurnId: crypto.randomUUID(),
        revision: 0,
        command: message,
        status: 'working',
        result: null,
        privateSession: false,
        browserContext: null,
        activePageContext: false,
      };
      const conversation: SavedMessage[] = [...thread.messages, { role: 'user', text: message }];
      const answered = (text: string): SavedMessage[] => [...conversation, { role: 'assistant', text }];
      asked = [...asked, message];
      threads.patch(viewId, { task, messages: conversation });

      const { signal } = stopping;
      try {
        const userMessageId = userMessageIdFor({ hasMessage: message.trim() !== '' });
        const result = await agents.turn(message, draftId, { userMessageId, signal });
        const displayMessage = result.assistantMessage || 'I updated the draft.';
        const ofDraft = agentBuilderAssistantMessages(agents.snapshot()?.activeDraft?.messages ?? []);
        const status = result.status === 'needs_input' ? 'needs_input' : 'completed';
        const messages = ofDraft.length > 1 ? ofDraft : answered(displayMessage);
        asked = asked.slice(asked.indexOf(message) + 1);
        threads.updateTurn(task, { status, result, displayMessage }, messages);
      } catch (failure) {
        if (signal.aborted) {
          asked = asked.filter((one) => one !== message);
          const stopped = createStoppedTaskResult({ message: stoppedAnswer() });
          threads.updateTurn(task, { status: 'completed', result: stopped }, answered(stoppedAnswer()));
          return;
        }
        const said = errorMessage(failure);
        const result = {
          ok: false,
          status: 'blocked',
          assistantMessage: said || 'I couldn’t update this agent.',
        };
        threads.updateTurn(
          task,
          { status: 'blocked', result },
          answered(said || 'I couldn’t update this agent. Try again.'),
        );
      }
    },

    stopAgentBuilderAssistant() {
      stopping.abort();
      stopping = new AbortController();
    },
  };
}

function agentBuilderAssistantMessages(messages: DraftMessages): SavedMessage[] {
  const own = messages
    .map(
      ({ role, text }): SavedMessage => ({ role: role === 'assistant' ? role : 'user', text: textOf(text) }),
    )
    .filter(({ text }) => text.trim() && text !== AGENT_BUILDER_ASSISTANT_WELCOME);
  return [{ role: 'assistant', text: AGENT_BUILDER_ASSISTANT_WELCOME }, ...own];
}
