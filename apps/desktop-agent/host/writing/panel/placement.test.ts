import { expect, test } from 'vitest';
import { type PlacementSide, placeWritingPanel } from './placement.ts';

type Options = Partial<Omit<Parameters<typeof placeWritingPanel>[0], 'rect'>>;

function place([left, top, width, height]: readonly [number, number, number, number], options: Options = {}) {
  return placeWritingPanel({
    rect: { left, top, width, height },
    viewport: { width: 1200, height: 800 },
    page: { x: 0, y: 80 },
    height: 220,
    planHeight: 440,
    ...options,
  });
}

const low = { viewport: { width: 1200, height: 500 } };

test.each<[string, ReturnType<typeof place>, PlacementSide, number, number, number]>([
  ['with room below', place([100, 100, 600, 50]), 'below', 100, 238, 220],
  ['near the bottom', place([100, 600, 600, 100]), 'above', 100, 452, 220],
  ['as large as the page', place([0, 0, 100_000, 100_000]), 'corner', 744, 644, 220],
  ['scrolled out above', place([100, -200, 600, 100]), 'below', 100, 88, 220],
  ['wide in a low page', place([100, 150, 900, 100], low), 'below-scroll', 100, 338, 220],
  ['the same, grown', place([100, 150, 900, 100], { ...low, height: 440 }), 'below-scroll', 100, 338, 234],
  ['narrow in a low page', place([100, 150, 300, 200], low), 'right', 408, 230, 220],
])('the card of a field %s', (_, { side, card }, wantedSide, x, y, height) => {
  expect({ side, card }).toEqual({ side: wantedSide, card: { x, y, width: 440, height } });
});

test('the card stays on its side while that fits, and inside the smallest view', () => {
  const tall = { viewport: { width: 1200, height: 1200 } };
  expect(place([100, 500, 600, 40], tall).side).toBe('below');
  expect(place([100, 500, 600, 40], { ...tall, previousSide: 'above' }).side).toBe('above');

  const { card, bounds } = place([0, 0, 300, 200], { viewport: { width: 300, height: 200 } });
  expect(card).toEqual({ x: 8, y: 88, width: 284, height: 184 });
  expect(bounds).toEqual({ x: -4, y: 76, width: 308, height: 208 });
});
