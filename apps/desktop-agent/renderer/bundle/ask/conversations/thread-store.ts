import type { AskThread, AskThreads, AskTurnId } from '../../../contracts/ask/session.ts';

export type Conversation = Pick<AskThread, 'threadId' | 'startedAt' | 'messages' | 'task'>;

export const NO_CONVERSATION: Conversation = { threadId: '', startedAt: '', messages: [], task: null };
const EMPTY: AskThread = Object.freeze({ ...NO_CONVERSATION, draft: '', queue: [], chatKey: '' });

export type ThreadStore = ReturnType<typeof createThreadStore>;

/**
 * The one owner of Ask's conversations, by the view beside which they stand. The panel only shows one of them, so
 * nothing is swapped when the user changes tabs, and an answer can only reach the views that hold its turn.
 */
export function createThreadStore() {
  const threads = new Map<string, AskThread>();
  const listeners = new Set<() => void>();
  const get = (viewId: string) => threads.get(viewId) ?? EMPTY;

  function notify(): void {
    for (const listener of listeners) listener();
  }

  function patch(viewId: string, fields: Partial<AskThread>): void {
    const before = get(viewId);
    // What waited was meant for the conversation that it was typed in.
    const isOther = fields.threadId !== undefined && fields.threadId !== before.threadId;
    threads.set(viewId, Object.freeze({ ...before, ...(isOther && { queue: [] }), ...fields }));
    notify();
  }

  const viewsWhere = (test: (thread: AskThread) => boolean) =>
    [...threads].filter(([, thread]) => test(thread)).map(([viewId]) => viewId);
  const viewsShowing = (threadId: string) =>
    viewsWhere((thread) => threadId !== '' && thread.threadId === threadId);
  const viewsOf = ({ id, lastTurnId }: AskTurnId) =>
    viewsWhere(({ task }) => task?.id === id && task.lastTurnId === lastTurnId);

  const shared: AskThreads = {
    get,
    patch,
    viewOf: (turn) => viewsOf(turn)[0],
    updateTurn(turn, fields, messages) {
      for (const viewId of viewsOf(turn)) {
        const { task } = get(viewId);
        patch(viewId, { task: task && { ...task, ...fields }, ...(messages && { messages }) });
      }
    },
    subscribe(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };

  return Object.freeze({
    ...shared,
    views: () => [...threads.keys()],
    viewsOf,
    viewsShowing,
    /**
     * Shows a conversation in a view. Two tabs may have the same one: it goes on in both, or each would save
     * over the other's turns.
     */
    show(viewId: string, conversation: Conversation): void {
      for (const each of new Set([viewId, ...viewsShowing(conversation.threadId)])) patch(each, conversation);
    },
    delete(viewId: string): void {
      if (threads.delete(viewId)) notify();
    },
  });
}

export function conversationOf({ threadId, startedAt, messages, task }: AskThread): Conversation {
  return { threadId, startedAt, messages, task };
}
