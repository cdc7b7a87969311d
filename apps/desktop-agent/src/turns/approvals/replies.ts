import type { PendingTask } from '#shared/turns/execution.ts';

/** A message that the person has sent and that is not understood yet. It may change what waits for their approval. */
export interface Reply {
  /** The planner has told which waiting tasks the message goes on with. Whatever else waits stays as it was shown. */
  isAbout(tasks: readonly PendingTask[]): void;
  /** That task is now as the person wants it. When it failed, nobody knows how they want it. */
  end(isDone: boolean): void;
}

interface OpenReply {
  /** The same as `about`, once that is known. */
  tasks?: readonly PendingTask[];
  /** Undefined when the message ended without a plan. */
  readonly about: Promise<readonly PendingTask[] | undefined>;
  readonly isDone: Promise<boolean>;
}

export interface Replies {
  begin(threadId: string): Reply;
  isAnyOpen(threadId: string): boolean;
  /** Whether a message that changes the task is being worked on. */
  isAnyAbout(threadId: string, isOfTask: (task: PendingTask) => boolean): boolean;
  /** Waits until every message of the thread is understood, and tells whether something may still be done as it was shown. */
  leave(threadId: string, isOfTask: (task: PendingTask) => boolean): Promise<boolean>;
}

export function createReplies(): Replies {
  const threads = new Map<string, Set<OpenReply>>();
  const openIn = (threadId: string) => [...(threads.get(threadId) ?? [])];

  return Object.freeze({
    begin(threadId) {
      const about = Promise.withResolvers<readonly PendingTask[] | undefined>();
      const isDone = Promise.withResolvers<boolean>();
      const reply: OpenReply = { about: about.promise, isDone: isDone.promise };
      const open = (threads.get(threadId) ?? new Set()).add(reply);
      threads.set(threadId, open);
      return {
        isAbout(tasks) {
          reply.tasks = tasks;
          about.resolve(tasks);
        },
        end(value) {
          about.resolve(undefined);
          isDone.resolve(value);
          open.delete(reply);
          if (open.size === 0 && threads.get(threadId) === open) threads.delete(threadId);
        },
      };
    },

    isAnyOpen: (threadId) => threads.has(threadId),
    isAnyAbout: (threadId, isOfTask) => openIn(threadId).some(({ tasks }) => tasks?.some(isOfTask)),

    async leave(threadId, isOfTask) {
      const left = openIn(threadId).map(async ({ about, isDone }) => {
        const tasks = await about;
        return tasks && !tasks.some(isOfTask) ? true : isDone;
      });
      return (await Promise.all(left)).every(Boolean);
    },
  } satisfies Replies);
}
