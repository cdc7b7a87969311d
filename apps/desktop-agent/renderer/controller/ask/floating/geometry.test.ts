import { expect, test } from 'vitest';
import { parseFloatingPlacement } from '#shared/ask/floating-placement.ts';
import { type Edge, floatingPlacementFromRect, moveFloatingAskRect, placeFloatingAsk } from './geometry.ts';

const box = (x: number, y: number, width: number, height: number) => ({ x, y, width, height });
const room = { area: box(100, 50, 1000, 800), gap: 16, side: 'left' } as const;
const usual = { width: 392, height: 640 };

test('it begins in the lower corner of its side, keeps only its size across sides, and fits a small area', () => {
  expect(placeFloatingAsk(room, usual, null)).toEqual(box(116, 194, 392, 640));
  const ofLeft = { version: 1, side: 'left', x: 0.5, y: 0, width: 400, height: 300 } as const;
  expect(placeFloatingAsk({ ...room, side: 'right' }, usual, ofLeft)).toEqual(box(684, 534, 400, 300));
  expect(placeFloatingAsk({ ...room, area: box(0, 0, 300, 200) }, usual, ofLeft)).toEqual(
    box(16, 16, 268, 168),
  );
});

test.each<[Edge, number, number, ReturnType<typeof box>]>([
  ['move', 30, -20, box(330, 180, 400, 400)],
  ['move', 5000, -5000, box(684, 66, 400, 400)],
  ['se', 5000, 10, box(300, 200, 784, 410)],
  ['nw', 5000, 5000, box(380, 320, 320, 280)],
  ['w', -50, 70, box(250, 200, 450, 400)],
])('"%s" by %i and %i stays within the area and the least size', (edge, dx, dy, moved) =>
  expect(moveFloatingAskRect(box(300, 200, 400, 400), room, edge, dx, dy)).toEqual(moved),
);

test('a saved place is short, and comes back to the pixel', () => {
  const text = JSON.stringify(floatingPlacementFromRect(box(333, 211, 401.3333333333333, 377), room));
  expect(text.length).toBeLessThan(80);
  expect(placeFloatingAsk(room, usual, parseFloatingPlacement(text))).toEqual(box(333, 211, 401, 377));
});
