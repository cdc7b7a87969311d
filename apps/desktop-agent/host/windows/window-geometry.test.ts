import { expect, test } from 'vitest';

import { mainWindowGeometry } from './window-geometry.ts';

test.each([
  [
    { x: 0, y: 0, width: 1280, height: 800 },
    { x: 16, y: 16, width: 1248, height: 768 },
    { width: 1080, height: 720 },
  ],
  [
    { x: 0, y: 0, width: 1024, height: 700 },
    { x: 16, y: 16, width: 992, height: 668 },
    { width: 992, height: 668 },
  ],
  [
    { x: 100, y: 30, width: 2000, height: 1200 },
    { x: 350, y: 150, width: 1500, height: 960 },
    { width: 1080, height: 720 },
  ],
])('fits the first window into %j', (workArea, bounds, minSize) => {
  expect(mainWindowGeometry(workArea)).toEqual({ bounds, minSize });
});
