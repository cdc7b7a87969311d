import { expect, test } from 'vitest';

import { findImportFaults } from './import-rules.ts';

const HOST = 'apps/desktop-agent/host/';

function faultsOf(files: Record<string, string>): string[] {
  return findImportFaults(new Map(Object.entries(files)), { '#shared/*': './shared/*' });
}

test.each([
  ['tabs/open.ts', "import { a } from '../windows/contract.ts';", 0],
  ['tabs/views/open.ts', "import { a } from '../close.ts';", 0],
  ['tabs/open.ts', "import { a } from '../bridge/bridge.ts';", 0],
  ['tabs/open.test.ts', "import { a } from '../windows/registry.ts';", 0],
  ['tabs/views/open.ts', "import {\n  a,\n  type B,\n} from '../../windows/registry.ts';", 1],
  ['tabs/open.ts', "import type { A } from '../windows/inner/contract.ts';", 1],
  ['tabs/contract.ts', "export * from '../windows/area.ts';", 1],
  ['tabs/open.ts', "const { a } = await import('../windows/registry.ts');", 1],
])('%s with %j has %d faults', (file, text, count) => {
  expect(faultsOf({ [HOST + file]: text })).toHaveLength(count);
});

test.each([
  ["import { a } from '#shared/a.ts';", ['Import cycle:\n  shared/a.ts\n  → shared/b.ts\n  → shared/a.ts']],
  ["import './a.ts';", [expect.stringContaining('Import cycle')]],
  ["import type { A } from './a.ts';", []],
  ["const later = () => import('./a.ts');", []],
])('the way back by %j', (back, faults) => {
  expect(faultsOf({ 'shared/a.ts': "export { b } from './b.ts';", 'shared/b.ts': back })).toEqual(faults);
});
