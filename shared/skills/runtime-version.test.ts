import { expect, test } from 'vitest';

import { runtimeIsCompatible } from './runtime-version.ts';

test.each([
  [true, 'desktop-1.3.1', '1.3.1'],
  [true, 'desktop-1.3.1-beta.2', '1.3.1'],
  [true, '2.0.0', '1.9.9'],
  [false, 'desktop-1.3.1', '1.10.0'],
  [false, '1.2.3.4', '2.3.5'],
  [true, '1.2.3.4', '2.3.4'],
  [false, '1.0.0', 'soon'],
  [false, undefined, '1.0.0'],
  [false, '1.0.0 or so', '1.0.0'],
])('says %s to %j where %j is needed', (isCompatible, current, minimum) => {
  expect(runtimeIsCompatible(current, minimum)).toBe(isCompatible);
});
