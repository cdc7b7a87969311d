import { expect, it } from 'vitest';
import { type DropTarget, targetAt, workspaceWindowBounds } from './geometry.ts';

it.each([
  [
    { x: 0, y: 0, width: 1920, height: 1080 },
    { x: 16, y: 18, width: 1120, height: 760 },
  ],
  [
    { x: 40, y: 0, width: 1000, height: 730 },
    { x: 40, y: 5, width: 1000, height: 720 },
  ],
])('a dropped tab’s window stays on a display of %o', (workArea, bounds) => {
  expect(workspaceWindowBounds({ x: 100, y: 50 }, workArea, { x: 160, y: 32 })).toEqual(bounds);
});

const windowAt = (windowId: number, left: number, top: number): DropTarget => ({
  windowId,
  source: windowId === 1,
  rect: { left, top, right: left + 500, bottom: top + 40 },
  bounds: { left, top, right: left + 500, bottom: top + 500 },
});

it.each([
  ['its own strip takes it back', 100, 20, false, 1],
  ['just below that strip it is free', 100, 100, false, undefined],
  ['but is attracted there once it has been away', 100, 100, true, 1],
  ['its own page hides the strip behind it', 450, 320, true, undefined],
  ['another window takes it over its page', 800, 700, true, 2],
  ['and beside its strip', 930, 320, true, 2],
  ['the desktop does not', 940, 320, true, undefined],
])('a dragged tab: %s', (_, x, y, sourceLeft, windowId) => {
  expect(targetAt({ x, y }, [windowAt(1, 0, 0), windowAt(2, 400, 300)], sourceLeft)?.windowId).toBe(windowId);
});
