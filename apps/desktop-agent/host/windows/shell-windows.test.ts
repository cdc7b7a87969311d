import { expect, test, vi } from 'vitest';

import type { ShellWindow } from '#shell/types/index.ts';
import { createShellWindows } from './shell-windows.ts';
import { createWorkspaceWindows } from './workspace-windows.ts';

test('the first window, opened for a display of a common size, is fitted into the real one', async () => {
  let workArea = { x: 0, y: 0, width: 1440, height: 900 };
  const window = {
    state: { closed: false, visible: true, maximized: false },
    on: vi.fn(),
    page: { on: () => {} },
    setBackground: vi.fn(async () => {}),
    setMinSize: vi.fn(async () => {}),
    setBounds: vi.fn(async () => {}),
  };
  const open = vi.fn(async () => {
    workArea = { x: 0, y: 0, width: 1024, height: 700 };
    return window as unknown as ShellWindow;
  });
  const { createWindow } = createShellWindows({
    windows: { open },
    workArea: () => workArea,
    workspace: createWorkspaceWindows(() => undefined),
    title: 'Orvanta',
    theme: { appWindowBackground: () => '#ffffff', newWindowBackground: () => ({}) },
    pageScripts: () => [],
    fill: async () => {},
    opened: () => {},
    pagesClosed: () => {},
    quitting: () => false,
    showError: async () => {},
    inBackground: false,
  });

  await createWindow();
  await vi.waitFor(() => expect(window.setBounds).toHaveBeenCalledOnce());
  expect(window.setMinSize).toHaveBeenCalledWith({ width: 992, height: 668 });
  expect(window.setBounds).toHaveBeenCalledWith({ x: 16, y: 16, width: 992, height: 668 });

  // From now on the display is known.
  await createWindow();
  expect(open).toHaveBeenLastCalledWith(
    expect.objectContaining({ bounds: expect.objectContaining({ width: 992 }) }),
  );
  expect(window.setBounds).toHaveBeenCalledOnce();
});
