import { expect, test } from 'vitest';

import { findForgotten, findImportFaults } from './import-rules.ts';

const HOST = 'apps/desktop-agent/host/';

function faultsOf(files: Record<string, string>): string[] {
  const areas = { [`${HOST}tabs/area.ts`]: '', 'apps/desktop-agent/src/windows/area.ts': '' };
  return findImportFaults(new Map(Object.entries({ ...areas, ...files })), { '#shared/*': './shared/*' });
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
  ['bridge/bridge.ts', "import { a } from '../windows/contract.ts';", 0],
  ['bridge/bridge.ts', "import { a } from '../windows/area.ts';", 1],
  ['areas.ts', "import * as windows from './windows/area.ts';", 0],
  ['areas.ts', "import { a } from './windows/registry.ts';", 1],
])('%s with %j has %d faults', (file, text, count) => {
  expect(faultsOf({ [HOST + file]: text })).toHaveLength(count);
});

test.each([
  ['shared/tabs/a.ts', "import { join } from 'node:path';", 1],
  ['shared/tabs/a.test.ts', "import { join } from 'node:path';", 0],
  [`${HOST}bridge/a.ts`, "import { join } from 'node:path';\nimport { b } from '#shared/b.ts';", 0],
  [`${HOST}bridge/a.ts`, "import type { B } from '../../src/turns/b.ts';", 1],
  [`${HOST}bridge/a.test.ts`, "import { b } from '../../src/turns/b.ts';", 1],
  [`${HOST}bridge/a.test.ts`, "import { b } from '../../src/turns/testing/b.ts';", 0],
  ['apps/desktop-agent/renderer/bundle/core/a.ts', "import { b } from '../../controller/start/b.ts';", 1],
  ['scripts/a.ts', "import { b } from '../apps/desktop-agent/src/turns/b.ts';", 0],
])('from its room %s with %j has %d faults', (file, text, count) => {
  expect(faultsOf({ [file]: text })).toHaveLength(count);
});

test.each([
  ["import { a } from '#shared/a.ts';", ['Import cycle:\n  shared/a.ts\n  → shared/b.ts\n  → shared/a.ts']],
  ["import './a.ts';", [expect.stringContaining('Import cycle')]],
  ["import type { A } from './a.ts';", []],
  ["const later = () => import('./a.ts');", []],
])('the way back by %j', (back, faults) => {
  expect(faultsOf({ 'shared/a.ts': "export { b } from './b.ts';", 'shared/b.ts': back })).toEqual(faults);
});

test('a module that nobody imports or starts is told of', () => {
  const files = {
    'apps/a/areas.ts': "import * as tabs from './tabs/area.ts';",
    'apps/a/tabs/area.ts':
      "import './tabs.css';\nconst worker = new URL('./read.worker.ts', import.meta.url);",
    'apps/a/tabs/tabs.css': '',
    'apps/a/tabs/read.worker.ts': '',
    'apps/a/voice/area.ts': '',
    'apps/a/voice/voice.css': '',
    'scripts/start.ts': "run('a/areas.ts');",
  };
  expect(findForgotten(new Map(Object.entries(files)), {})).toEqual([
    'apps/a/voice/area.ts is imported by nobody.',
    'apps/a/voice/voice.css is imported by nobody.',
  ]);
});
