import { expect, test } from 'vitest';

import type { ShellWindow } from '#shell/types/index.ts';
import { createWorkspaceWindows } from './workspace-windows.ts';

function open(...ids: number[]) {
  const workspace = createWorkspaceWindows();
  const windows = ids.map((id) => {
    const window = { id, state: { closed: false } };
    return window as unknown as ShellWindow & { state: { closed: boolean } };
  });
  for (const window of windows) workspace.registry.register(window);
  workspace.activateWorkspaceWindow(windows[0]);
  return { workspace, windows: windows as [(typeof windows)[0], (typeof windows)[0], (typeof windows)[0]] };
}

test('every window remembers its own tab, whichever is current', () => {
  const { workspace, windows } = open(1, 2);
  const [a, b] = windows;
  workspace.updateContext(a, { activeBrowserViewId: 'x' });
  workspace.registry.assign('y', b);
  workspace.updateContext(b, { activeBrowserViewId: 'y' });
  expect(workspace.selectedPageIdOf(workspace.current)).toBe('x');
  expect(workspace.isSelectedInOwningWindow('y')).toBe(true);
  expect(workspace.hostWindowOf('y')).toBe(b);
  expect(workspace.hostWindowOf('unknown')).toBe(a);
});

test('a request reaches only the tabs of its own window', () => {
  const { workspace, windows } = open(1, 2);
  const [a, b] = windows;
  workspace.registry.assign('y', b);
  workspace.updateContext(b, { activeBrowserViewId: 'y' });
  expect(workspace.pageForWindowRequest(b)).toBe('y');
  expect(workspace.pageForWindowRequest(a, 'y')).toBe('');
  expect(workspace.pageForWindowRequest(a)).toBe('');
});

test('the tabs of a closed window die with it, those of the primary one move to the oldest left', () => {
  const { workspace, windows } = open(1, 2, 3);
  const [a, b, c] = windows;
  workspace.registry.assign('a', a);
  workspace.registry.assign('c', c);
  expect(workspace.windowClosed(c)).toEqual(['c']);
  expect(workspace.windowClosed(a)).toEqual([]);
  expect(workspace.current).toBe(b);
  expect(['a', 'c', 'free'].map(workspace.registry.windowOf)).toEqual([b, b, b]);
  expect(workspace.windowClosed(b)).toEqual([]);
  expect(workspace.current).toBeUndefined();
  expect(workspace.registry.windowOf('a')).toBeUndefined();
});
