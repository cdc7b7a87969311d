import { expect, test, vi } from 'vitest';

import type { ShellWindow } from '#shell/types/index.ts';
import type { Tab } from '../../tabs/contract.ts';
import type { WorkspaceWindows } from '../workspace-windows.ts';
import type { DraggedOutWindows } from './dragged-out-windows.ts';
import type { TabMoves } from './tab-moves.ts';
import { createTabTearOffController } from './tear-off-controller.ts';

const bounds = { x: 0, y: 0, width: 800, height: 600 };
const stripRect = { left: 0, top: 0, right: 800, bottom: 40 };

/** Somebody drags a tab out of a window that lies over another one. */
function startDrag() {
  const state = { closed: false, visible: true, minimized: false, bounds, contentBounds: bounds };
  const openWindow = (id: number) => {
    const page = { on: () => () => {}, mainFrame: { call: async () => stripRect } };
    return { id, state, page } as unknown as ShellWindow;
  };
  const [source, behind] = [openWindow(1), openWindow(2)];
  const pointer = { x: 900, y: 300, exact: true, isPressed: false };
  const moves = {
    refusalFor: () => null,
    mayReload: async () => true,
    moveBrowserPageToNewWindow: vi.fn(async () => ({ ok: true })),
    moveInto: vi.fn(async () => true),
  };
  const tearOff = createTabTearOffController({
    workspace: {
      // The press has not made its window the first one yet.
      workspaceWindows: [behind, source],
      registry: { get: (id: number) => (id === 1 ? source : behind) },
    } as unknown as WorkspaceWindows,
    draggedOut: { bringToFront: async () => {} } as unknown as DraggedOutWindows,
    moves: moves as unknown as TabMoves,
    screens: { pointer: async () => pointer },
    events: { pushToPage: () => {} },
    warn: (failure) => expect.fail(String(failure)),
  });
  const begin = () => tearOff.begin({ tab: {} as Tab, source, stripRect, grab: { x: 1, y: 1 } });
  return { begin, end: tearOff.end, pointer, moves };
}

test('a drag that ends with the button still down was given up, and moves nothing', async () => {
  const { begin, end, pointer, moves } = startDrag();
  pointer.isPressed = true;
  expect(begin()).toBe(true);
  expect(await end({ x: 900, y: 300 })).toBe('returned');
  expect(moves.moveBrowserPageToNewWindow).not.toHaveBeenCalled();

  pointer.isPressed = false;
  expect(begin()).toBe(true);
  expect(await end({ x: 900, y: 300 })).toBe('detached');
});

test('a tab that is dropped over the page of its own window goes into no window behind it', async () => {
  const { begin, end, moves } = startDrag();
  expect(begin()).toBe(true);
  expect(await end({ x: 400, y: 300 })).toBe('detached');
  expect(moves.moveInto).not.toHaveBeenCalled();
});
