import { expect, test } from 'vitest';

import { fakeScreens, fakeWindow } from '../testing/fake-window.ts';
import { createTestWindows } from '../testing/test-windows.ts';
import { createWorkspaceWindows } from '../workspace-windows.ts';
import { createDraggedOutWindows } from './dragged-out-windows.ts';

test('a window that is brought to the front counts as used last, though it tells of no new focus', async () => {
  const bounds = { x: 0, y: 0, width: 1200, height: 800 };
  const screens = fakeScreens(bounds);
  const workspace = createWorkspaceWindows();
  const { windows } = createTestWindows({ workspace, screens, windows: { open: async () => fakeWindow() } });
  const draggedOut = createDraggedOutWindows({
    windows,
    workspace,
    screens,
    platform: 'linux',
    frontend: { loadFrontend: async () => {} },
    warn(failure) {
      throw failure;
    },
  });
  const source = await windows.createWindow();
  const torn = await draggedOut.open(bounds);
  if (!torn) throw new Error('It did not open.');
  // The drag ended in this one.
  workspace.windowFocused(source);
  await draggedOut.bringToFront(torn);
  expect(workspace.workspaceWindows).toEqual([torn, source]);
});
