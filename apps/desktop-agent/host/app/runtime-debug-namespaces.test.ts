import { expect, test } from 'vitest';

import { runtimeDebugNamespaces } from './runtime-debug-namespaces.ts';

test.each([
  [undefined, ''],
  ['*', ''],
  ['pw:protocol', ''],
  ['pw:*, app:*', 'app:*'],
  ['pw:api\n-pw:protocol', 'pw:api,-pw:protocol'],
  ['pw.protocol,p(', 'pw.protocol,p('],
])('%j becomes %j', (debug, kept) => {
  expect(runtimeDebugNamespaces(debug)).toBe(kept);
});
