import { expect, test, vi } from 'vitest';
import type { ShellWindow } from '#shell/types/index.ts';
import type { MainIpc } from '../bridge/main-ipc.ts';
import { answerTaskSessionMethods } from './session-methods.ts';
import { createTaskSessionStore } from './task-sessions.ts';

test('a task that is dragged out of a window that does not own it comes to the front where it is', async () => {
  const windowOf = (id: number) => ({ id, state: { closed: false }, page: { id } }) as unknown as ShellWindow;
  const [source, owner] = [windowOf(1), windowOf(2)];
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  const handle = handlers.set.bind(handlers);
  const sessions = createTaskSessionStore();
  sessions.claim('task', '2');
  const [open, bringToFront, pushToPage] = [vi.fn(), vi.fn(), vi.fn()];
  answerTaskSessionMethods(
    { handle, handleForCaller: handle } as unknown as MainIpc,
    {
      sessions,
      windows: { workspace: { workspaceWindows: [source, owner] }, draggedOut: { open, bringToFront } },
      events: { pushToPage },
      screens: { pointer: async () => ({ x: 0, y: 0 }) },
    } as unknown as Parameters<typeof answerTaskSessionMethods>[1],
  );

  const answer = await handlers.get('orvan-task:detach')?.({ view: { window: source } }, 'task');
  expect(answer).toEqual({ ok: true, windowId: 2, existing: true });
  expect(bringToFront).toHaveBeenCalledWith(owner);
  expect(pushToPage).toHaveBeenCalledWith(owner.page, 'openTask', 'task');
  expect(open).not.toHaveBeenCalled();
});
