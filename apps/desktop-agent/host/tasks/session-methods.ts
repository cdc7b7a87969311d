// How the windows share a task: one shows it, one runs it, and the host carries questions and answers between them.
import { BRAND_NAME } from '#shared/brand-config.ts';
import type { TaskStateMessage } from '#shared/tasks/contract.ts';
import type { Screens, ShellWindow } from '#shell/types/index.ts';
import type { HostEvents } from '../bridge/host-events.ts';
import type { MainIpc } from '../bridge/main-ipc.ts';
import { type AppWindows, pointFrom, taskWindowBounds } from '../windows/contract.ts';
import type { TaskSessionStore } from './task-sessions.ts';

export const sessionIdOf = (window: ShellWindow) => String(window.page.id);

export function answerTaskSessionMethods(
  ipc: MainIpc,
  parts: {
    readonly sessions: TaskSessionStore;
    readonly windows: Pick<AppWindows, 'workspace' | 'draggedOut'>;
    readonly events: Pick<HostEvents, 'pushToPage'>;
    readonly screens: Screens;
  },
): void {
  const { sessions, events, screens } = parts;
  const { workspace, draggedOut } = parts.windows;
  const taskWindows = new Map<string, ShellWindow>();
  const windowBy = (id: string | null | undefined) =>
    workspace.workspaceWindows.find((window) => sessionIdOf(window) === id && !window.state.closed);

  function tellState(window: ShellWindow, taskId: string): void {
    const state = sessions.get(taskId)?.state as TaskStateMessage['state'];
    if (state) events.pushToPage(window.page, 'taskState', { taskId, state });
  }

  ipc.handle('orvan-task:session', (_, taskId) => ({ ok: true, session: sessions.snapshot(taskId) }));

  ipc.handleForCaller('orvan-task:claim', ({ view }, taskId, options) => {
    const caller = sessionIdOf(view.window);
    const result = sessions.claim(taskId, caller, options);
    const session = result.ok ? sessions.snapshot(taskId) : null;
    return { ...result, session, isExecutionOwner: session?.executionWindowId === caller };
  });

  ipc.handleForCaller('orvan-task:publish-interaction', ({ view }, taskId, interaction, epochs) => {
    const result = sessions.setInteraction(taskId, sessionIdOf(view.window), interaction, epochs);
    // The window that shows the task reads the question when it hears how the task stands.
    const owner = windowBy(sessions.get(taskId)?.ownerWindowId);
    if (result.ok && owner && owner !== view.window) tellState(owner, taskId);
    return result;
  });

  ipc.handleForCaller('orvan-task:submit-interaction', ({ view }, taskId, result) => {
    const caller = sessionIdOf(view.window);
    const session = sessions.get(taskId);
    if (session?.ownerWindowId !== caller) return { ok: false, reason: 'not_owner' };
    const executor = windowBy(session.executionWindowId);
    if (!executor) return { ok: false, reason: 'execution_window_unavailable' };
    events.pushToPage(executor.page, 'taskInteractionSubmit', { taskId, result });
    sessions.setInteraction(taskId, caller, null);
    return { ok: true };
  });

  ipc.handleForCaller('orvan-task:publish-state', ({ view }, taskId, state) => {
    const result = sessions.setState(taskId, sessionIdOf(view.window), state);
    if (!result.ok) return result;
    for (const window of workspace.workspaceWindows) if (window !== view.window) tellState(window, taskId);
    return result;
  });

  ipc.handleForCaller('orvan-task:detach', async ({ view: { window: source } }, id, at, interaction) => {
    const taskId = id.trim();
    if (!taskId) return { ok: false, reason: 'invalid_task' };
    const owner = windowBy(sessions.get(taskId)?.ownerWindowId);
    // Told of a move, its own window would let go of it.
    if (owner === source && taskWindows.get(taskId) === source)
      return { ok: false, reason: 'already-detached' };
    if (owner && owner !== source) {
      events.pushToPage(owner.page, 'openTask', taskId);
      await draggedOut.bringToFront(owner);
      return { ok: true, windowId: owner.id, existing: true };
    }

    const pointer = await screens.pointer();
    if (pointer.isPressed) return { ok: false, reason: 'drag_cancelled' };
    const point = pointFrom(at?.screenX, at?.screenY) ?? pointer;
    const bounds = taskWindowBounds(point, screens.displayAt(point).workArea);
    const epoch = sessions.get(taskId)?.interactionEpoch;
    // The task changes hands only when its window is there, so a window that fails leaves nothing to undo.
    const window = await draggedOut.open(bounds);
    if (!window) return { ok: false, reason: 'window_closed' };
    const stillAsked = sessions.get(taskId)?.interactionEpoch === epoch ? interaction : undefined;
    const handed = sessions.handOff(taskId, sessionIdOf(source), sessionIdOf(window), stillAsked);
    if (!handed.ok) {
      await window.destroy();
      return handed;
    }
    taskWindows.set(taskId, window);
    window.on('closed', () => taskWindows.get(taskId) === window && taskWindows.delete(taskId));
    events.pushToPage(window.page, 'openTask', taskId);
    await Promise.all([window.setTitle(`${BRAND_NAME} Task`), draggedOut.bringToFront(window)]);
    return { ok: true, windowId: window.id };
  });
}
