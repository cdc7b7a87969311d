import type { Host, HostArea } from '../area.ts';
import type { Tasks } from './contract.ts';
import { answerTaskSessionMethods, sessionIdOf } from './session-methods.ts';
import { createTaskNotifier } from './task-notifications.ts';
import { createTaskSessionStore } from './task-sessions.ts';

export function create({ areas, bridge, shell }: Host): HostArea<Tasks> {
  const sessions = createTaskSessionStore();
  const { mainIpc, events } = bridge;

  async function openTask(taskId: string): Promise<void> {
    await areas.windows.focusOrvanWindow().catch(() => {});
    const window = areas.windows.workspace.current;
    if (window) events.pushToPage(window.page, 'openTask', taskId);
  }

  return {
    service: {
      unassign: sessions.unassign,
      executesForAnotherWindow: (window) => sessions.executesForAnotherWindow(sessionIdOf(window)),
    },
    listeners: {
      'orvan-turns:proposal-changed': ({ proposal }) => events.pushToAll('orvan-task:proposal', proposal),
      'orvan-turns:conversation-changed': ({ change }) => events.pushToAll('orvan-task:conversation', change),
    },
    connect() {
      const { windows } = areas;
      answerTaskSessionMethods(mainIpc, { sessions, windows, events, screens: shell.screens });
      const notifyTask = createTaskNotifier(
        shell.notifications,
        openTask,
        () => shell.windows.focused !== null && shell.windows.focused !== undefined,
      );
      mainIpc.handle('orvan-task:notify', (_, notice) => notifyTask(notice));
      windows.listen({ closed: (window) => sessions.removeWindow(sessionIdOf(window)) });
    },
  };
}
