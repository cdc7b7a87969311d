import { expect, test, vi } from 'vitest';

import type { ShellWindow } from '#shell/types/index.ts';
import type { Tab } from '../../tabs/contract.ts';
import type { WorkspaceWindows } from '../workspace-windows.ts';
import type { DraggedOutWindows } from './dragged-out-windows.ts';
import type { TabMoves } from './tab-moves.ts';
import { createTabTearOffController } from './tear-off-controller.ts';

test('a drag that ends with the button still down was given up, and moves nothing', async () => {
  const bounds = { x: 0, y: 0, width: 800, height: 600 };
  const state = { closed: false, bounds, contentBounds: bounds };
  const source = { state, page: { on: () => () => {} } } as unknown as ShellWindow;
  const moveBrowserPageToNewWindow = vi.fn(async () => ({ ok: true }));
  const moves = { refusalFor: () => null, mayReload: async () => true, moveBrowserPageToNewWindow };
  let isPressed = true;
  const tearOff = createTabTearOffController({
    workspace: { workspaceWindows: [] } as unknown as WorkspaceWindows,
    draggedOut: {} as DraggedOutWindows,
    moves: moves as unknown as TabMoves,
    screens: { pointer: async () => ({ x: 900, y: 300, exact: true, isPressed }) },
    events: { pushToPage: () => {} },
    warn: (failure) => expect.fail(String(failure)),
  });
  const drag = {
    tab: {} as Tab,
    source,
    stripRect: { left: 0, top: 0, right: 800, bottom: 40 },
    grab: { x: 1, y: 1 },
  };

  expect(tearOff.begin(drag)).toBe(true);
  expect(await tearOff.end({ x: 900, y: 300 })).toBe('returned');
  expect(moveBrowserPageToNewWindow).not.toHaveBeenCalled();

  isPressed = false;
  expect(tearOff.begin(drag)).toBe(true);
  expect(await tearOff.end({ x: 900, y: 300 })).toBe('detached');
});
