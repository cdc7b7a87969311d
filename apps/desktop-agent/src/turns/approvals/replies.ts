import { setTimeout } from 'node:timers/promises';

import type { PendingTask } from '#shared/turns/execution.ts';

/** A message that the person has sent and that is not understood yet. It may change what waits for their approval. */
export interface Reply {
  /**
   * Tells which waiting tasks the message goes on with, as the planner has found. Whatever else waits stays as it was
   * shown.
   */
  noteTasks(tasks: readonly PendingTask[]): void;
  /**
   * Ends the work on the message: its task is now as the person wants it. When it failed, nobody knows how they want
   * it.
   */
  end(isDone: boolean): void;
}

/** A message whose turn has just begun, which can also wait for those before it. */
export interface BegunReply extends Reply {
  /** The same as `leave`, for what was sent before this one. */
  leaveEarlier(isOfTask: (task: PendingTask) => boolean): Promise<boolean>;
}

interface OpenReply {
  /** The tasks that the message is about, once that is known. */
  tasks?: readonly PendingTask[];
  /** Undefined when the message ended without a plan. */
  readonly about: Promise<readonly PendingTask[] | undefined>;
  readonly isDone: Promise<boolean>;
}

export interface Replies {
  /**
   * Tells that so many messages of the person are still on their way from a window, which may keep them until the turn
   * before them has ended. It has to say so again every few seconds.
   */
  expect(threadId: string, windowId: string, count: number): void;
  isAnyExpected(threadId: string): boolean;
  begin(threadId: string, wasExpected: boolean): BegunReply;
  isAnyOpen(threadId: string): boolean;
  /** Whether a message that changes the task is being worked on. */
  isAnyAbout(threadId: string, isOfTask: (task: PendingTask) => boolean): boolean;
  /** Waits until every message of the thread is understood, and tells whether something may still be done as it was shown. */
  leave(threadId: string, isOfTask: (task: PendingTask) => boolean): Promise<boolean>;
  /**
   * Waits until every message of the thread is understood, also what other windows than this one keep back. False when
   * they go on keeping it.
   */
  leaveAll(threadId: string, windowId: string): Promise<boolean>;
}

interface Expected {
  readonly count: number;
  readonly until: number;
}

/**
 * How long a reply may take to get here. The window may be gone by then, and what it kept is no message any
 * more.
 */
const LONGEST_WAY_MS = 10_000;
/** How long a reply is kept. What is kept for longer waits for the person themselves. */
const LONGEST_KEPT_MS = 30_000;
const LOOK_AGAIN_MS = 100;

export function createReplies(now: () => number): Replies {
  const threads = new Map<string, Set<OpenReply>>();
  const expected = new Map<string, Map<string, Expected>>();
  const openIn = (threadId: string) => [...(threads.get(threadId) ?? [])];

  function expect(threadId: string, windowId: string, count: number, until = now() + LONGEST_WAY_MS): void {
    const windows = expected.get(threadId) ?? new Map<string, Expected>();
    if (count > 0) expected.set(threadId, windows.set(windowId, { count, until }));
    else if (windows.delete(windowId) && windows.size === 0) expected.delete(threadId);
  }

  function expectedIn(threadId: string): [string, Expected][] {
    return [...(expected.get(threadId) ?? [])].filter(([, { until }]) => until > now());
  }

  async function leaveAllOf(
    open: readonly OpenReply[],
    isOfTask: (task: PendingTask) => boolean,
  ): Promise<boolean> {
    const left = open.map(async ({ about, isDone }) => {
      const tasks = await about;
      return tasks && !tasks.some(isOfTask) ? true : isDone;
    });
    return (await Promise.all(left)).every(Boolean);
  }

  const leave: Replies['leave'] = (threadId, isOfTask) => leaveAllOf(openIn(threadId), isOfTask);

  return Object.freeze({
    expect,
    leave,
    isAnyExpected: (threadId) => expectedIn(threadId).length > 0,

    begin(threadId, wasExpected) {
      // The one that has arrived.
      const [from] = wasExpected ? expectedIn(threadId) : [];
      if (from) expect(threadId, from[0], from[1].count - 1, from[1].until);
      const about = Promise.withResolvers<readonly PendingTask[] | undefined>();
      const isDone = Promise.withResolvers<boolean>();
      const reply: OpenReply = { about: about.promise, isDone: isDone.promise };
      const earlier = openIn(threadId);
      const open = (threads.get(threadId) ?? new Set()).add(reply);
      threads.set(threadId, open);
      return {
        noteTasks(tasks) {
          reply.tasks = tasks;
          about.resolve(tasks);
        },
        end(value) {
          about.resolve(undefined);
          isDone.resolve(value);
          open.delete(reply);
          if (open.size === 0 && threads.get(threadId) === open) threads.delete(threadId);
        },
        leaveEarlier: (isOfTask) => leaveAllOf(earlier, isOfTask),
      };
    },

    isAnyOpen: (threadId) => threads.has(threadId),
    isAnyAbout: (threadId, isOfTask) => openIn(threadId).some(({ tasks }) => tasks?.some(isOfTask)),

    async leaveAll(threadId, windowId) {
      const until = now() + LONGEST_KEPT_MS;
      while (expectedIn(threadId).some(([other]) => other !== windowId)) {
        if (now() > until) return false;
        await setTimeout(LOOK_AGAIN_MS);
      }
      return leave(threadId, () => true);
    },
  } satisfies Replies);
}
