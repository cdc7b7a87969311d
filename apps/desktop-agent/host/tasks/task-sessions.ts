// The one record of which window shows each task and which runs it. It lives in memory.
import { membersOf } from '#shared/checks.ts';
import type { InteractionEpochs, TaskSession, TaskSessionResult } from '#shared/tasks/task-session.ts';

export type TaskSessionStore = ReturnType<typeof createTaskSessionStore>;

const refused = (reason: string) => ({ ok: false, reason }) as const;
const isQuestion = (interaction: unknown) => membersOf(interaction).type === 'task-input';

export function createTaskSessionStore(now = Date.now) {
  const sessions = new Map<string, TaskSession>();
  const get = (taskId: string): Readonly<TaskSession> | undefined => sessions.get(taskId.trim());

  function ensure(given: string): TaskSession | undefined {
    const taskId = given.trim();
    if (taskId && !sessions.has(taskId))
      sessions.set(taskId, {
        taskId,
        profileId: 'default',
        privateSession: false,
        ownerWindowId: null,
        executionWindowId: null,
        interactionEpoch: 0,
        interaction: null,
        state: null,
        updatedAt: now(),
      });
    return sessions.get(taskId);
  }

  function change(session: TaskSession, changes: Partial<TaskSession>): void {
    Object.assign(session, changes, { updatedAt: now() });
  }

  /** Changes a task's record so that no window may act on what it knew before. */
  function advance(session: TaskSession, changes: Partial<TaskSession>): void {
    change(session, { ...changes, interactionEpoch: session.interactionEpoch + 1 });
  }

  function claim(
    taskId: string,
    windowId: string,
    options: { readonly profileId?: string; readonly privateSession?: boolean } = {},
  ): TaskSessionResult {
    const session = ensure(taskId);
    if (!session) return refused('invalid_owner');
    const { ownerWindowId } = session;
    if (ownerWindowId && ownerWindowId !== windowId)
      return { ...refused('owned_by_another_window'), ownerWindowId };
    change(session, {
      ownerWindowId: windowId,
      executionWindowId: session.executionWindowId ?? windowId,
      profileId: options.profileId || session.profileId,
      privateSession: session.privateSession || options.privateSession === true,
    });
    return { ok: true };
  }

  /** Hands a task to another window, which shows it from now on. The source goes on running it. */
  function handOff(taskId: string, from: string, to: string, interaction?: unknown): TaskSessionResult {
    const session = ensure(taskId);
    if (!session) return refused('invalid_owner');
    if ((session.ownerWindowId ?? from) !== from) return refused('not_owner');
    advance(session, {
      ownerWindowId: to,
      executionWindowId: session.executionWindowId ?? from,
      interaction: interaction ?? session.interaction,
    });
    return { ok: true };
  }

  /**
   * Notes what a task asks the person. The executing window may do so, too: a question can come up after the
   * task was handed over.
   */
  function setInteraction(
    taskId: string,
    windowId: string,
    interaction: unknown,
    { expectedEpoch, draftEpoch }: InteractionEpochs = {},
  ): TaskSessionResult {
    const session = get(taskId);
    if (!session || ![session.ownerWindowId, session.executionWindowId].includes(windowId))
      return refused('not_owner');
    const { interactionEpoch } = session;
    if (Number.isInteger(expectedEpoch) && expectedEpoch !== interactionEpoch)
      return { ...refused('stale_interaction'), interactionEpoch };
    if (draftEpoch === undefined) advance(session, { interaction: interaction ?? null });
    else if (draftEpoch === interactionEpoch && isQuestion(session.interaction) && isQuestion(interaction))
      change(session, { interaction });
    else return { ok: false, interactionEpoch: 0 };
    return { ok: true, interactionEpoch: session.interactionEpoch };
  }

  function setState(taskId: string, windowId: string, state: unknown): TaskSessionResult {
    const session = get(taskId);
    if (session?.executionWindowId !== windowId) return refused('not_execution_owner');
    change(session, { state: state ?? null });
    return { ok: true };
  }

  /** Takes a window out of the records. A task that it only ran is run by the window that shows it. */
  function removeWindow(windowId: string): void {
    for (const session of sessions.values()) {
      const { ownerWindowId: owner, executionWindowId: executor } = session;
      if (owner !== windowId && executor !== windowId) continue;
      const ownerWindowId = owner === windowId ? null : owner;
      advance(session, {
        ownerWindowId,
        executionWindowId: executor === windowId ? ownerWindowId : executor,
      });
    }
  }

  return Object.freeze({
    get,
    snapshot: (taskId: string): TaskSession | null => structuredClone(get(taskId) ?? null),
    claim,
    handOff,
    setInteraction,
    setState,
    removeWindow,
    unassign(taskId: string): void {
      const session = get(taskId);
      if (session) advance(session, { ownerWindowId: null, executionWindowId: null, interaction: null });
    },
    executesForAnotherWindow: (windowId: string) =>
      [...sessions.values()].some(
        (session) =>
          session.executionWindowId === windowId && (session.ownerWindowId ?? windowId) !== windowId,
      ),
  });
}
