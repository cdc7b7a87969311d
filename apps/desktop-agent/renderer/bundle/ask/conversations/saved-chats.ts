// Conversations that come back from the task history, and turns that went on while no page looked at them.
import { typedText } from '#shared/tasks/asked-text.ts';
import type { ConversationChange, TaskHistoryEntry } from '#shared/turns/history.ts';
import type { AskSessionPage, AskTask } from '../../../contracts/ask/session.ts';
import type { SavedPageChat } from '../../../contracts/tabs/beside-tasks/operations.ts';
import type { TaskResult } from '../../../contracts/tasks/task-turn.ts';
import { createResultReconciler, normalizeRestoredConversationHistory } from '../../tasks/contract.ts';
import type { Conversation, ThreadStore } from './thread-store.ts';

export function statusOf({ status, ok }: TaskResult): AskTask['status'] {
  if (status === 'working' || status === 'needs_input') return status;
  return ok === true || status === 'completed' ? 'completed' : 'blocked';
}

export async function readSavedChat(id: string): Promise<TaskHistoryEntry> {
  return (await window.OrvanApi.json(`/api/task-history/${encodeURIComponent(id)}`)).task;
}

export function createSavedChats(page: AskSessionPage, threads: ThreadStore) {
  function conversationOfEntry(entry: SavedPageChat, url: string): Conversation & { readonly task: AskTask } {
    const { id, command = '', lastTurnId = '', startedAt = '' } = entry;
    const result = page.resultFormat.normalizeUserFacingResult((entry.result ?? {}) as TaskResult);
    const browserContext = { ...entry.browserContext, kind: 'page_chat', url } as const;
    const messages = normalizeRestoredConversationHistory(
      entry.messages,
      command,
      result,
      browserContext,
      page.conversation,
    );
    const task: AskTask = {
      id,
      lastTurnId,
      result,
      browserContext,
      // The entry's own command is the conversation's first: a retry means the last.
      command: typedText(messages.findLast(({ role }) => role === 'user')?.text ?? command).text,
      revision: Number(entry.revision) || 0,
      status: statusOf(result),
      privateSession: entry.privateSession === true,
      activePageContext: true,
    };
    return { threadId: id, startedAt, messages, task };
  }

  function showFinishedTurn(entry: SavedPageChat): void {
    const { task } = threads.get(threads.viewOf(entry) ?? '');
    if (task?.status !== 'working' || task.id !== entry.id) return;
    const { messages, task: finished } = conversationOfEntry(entry, task.browserContext?.url ?? '');
    threads.updateTurn(
      task,
      { status: finished.status, result: finished.result, streamingText: '' },
      messages,
    );
  }

  /** Follows a turn that was saved at work, or settles it when nobody works on it any more. */
  async function rejoin(entry: SavedPageChat, viewId: string, url: string): Promise<void> {
    if (entry.result?.status !== 'working' || page.stores.scopes.current(entry.id, 'assistant')) return;
    const execution = await page.streaming.getServiceExecution(entry.id, entry.lastTurnId ?? '');
    if (execution?.state === 'running') {
      page.streaming.resumeServiceExecution(entry, execution, { surface: 'page_chat', viewId, url });
      return;
    }
    // It may have ended, and been saved, since the entry was read.
    const latest = entry.privateSession ? entry : await readSavedChat(entry.id);
    // How one turn ended says nothing of the next, which may have begun since.
    const isNext = latest.lastTurnId !== entry.lastTurnId && latest.result?.status === 'working';
    if (isNext) return rejoin(latest, viewId, url);
    showFinishedTurn(createResultReconciler(page)({ entry: latest, execution, lookupFailed: false }).entry);
  }

  /** The views of a conversation that know less of it. */
  const viewsBehind = (threadId: string, revision = 0) =>
    threads.viewsShowing(threadId).filter((viewId) => {
      const { task } = threads.get(viewId);
      return task !== null && !task.privateSession && task.revision < revision;
    });

  return Object.freeze({
    showFinishedTurn,
    /** A private conversation as the history would have it. */
    privateEntry({ threadId: id, startedAt, messages, task }: Conversation): SavedPageChat | undefined {
      if (!task?.privateSession) return undefined;
      const { command, lastTurnId, revision, browserContext, status } = task;
      const result =
        status === 'working' ? { ok: true, status } : page.history.historySafeResult(task.result);
      const turn = { command, lastTurnId, revision, browserContext, result };
      return { id, startedAt, messages: [...messages], ...turn, privateSession: true };
    },
    isOlderThan: ({ taskId, revision }: ConversationChange) => viewsBehind(taskId, revision).length > 0,
    catchUp(entry: SavedPageChat): void {
      // While a turn works in this page, its own picture is the newest.
      if (page.stores.scopes.current(entry.id, 'assistant')) return;
      for (const viewId of viewsBehind(entry.id, entry.revision)) {
        const url = threads.get(viewId).task?.browserContext?.url ?? '';
        threads.patch(viewId, conversationOfEntry(entry, url));
        rejoin(entry, viewId, url).catch(() => undefined);
      }
    },
    show(viewId: string, entry: SavedPageChat, url: string): void {
      threads.patch(viewId, conversationOfEntry(entry, url));
      // While the runtime cannot be asked, nobody knows better than the entry.
      rejoin(entry, viewId, url).catch(() => undefined);
    },
  });
}
