import { expect, test } from 'vitest';
import { resolveBrowserComposerBounds } from './page-composer.ts';

const place = {
  minimized: false,
  expanded: false,
  bounds: { x: 290, y: 400, width: 420, height: 120 },
  container: { x: 0, y: 0, width: 1000, height: 600 },
};

test.each([
  [{ minimized: true }, { x: 412, y: 456, width: 176, height: 64 }],
  [{ expanded: true }, { x: 290, y: 330, width: 420, height: 190 }],
  [{ anchor: { x: 2000, y: -50 } }, { x: 572, y: 8, width: 420, height: 120 }],
])('with %j the composer keeps its anchor and stays inside', (change, bounds) => {
  expect(resolveBrowserComposerBounds({ ...place, ...change })).toEqual(bounds);
});
