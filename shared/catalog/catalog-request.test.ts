import { expect, test } from 'vitest';

import { parseAgentCapabilities, selectCatalogContract } from './catalog-request.ts';

test.each([
  [undefined, '1'],
  [null, '1'],
  [' 3 ', '3'],
  ['', null],
  ['4', null],
])('answers a request for contract %j with %j', (header, version) => {
  expect(selectCatalogContract(header)).toBe(version);
});

test('adds what a client declares to what every client can do', () => {
  const baseline = ['job_search.chat.v1', 'mcp.connection.v1', 'workflow.launch.v1'];
  expect(parseAgentCapabilities(undefined)).toEqual(baseline);
  expect(parseAgentCapabilities(`b, a.v1,b,Upper,${'x'.repeat(65)},`)).toEqual(['a.v1', 'b', ...baseline]);

  const many = Array.from({ length: 40 }, (_, index) => `a${index}`);
  expect(parseAgentCapabilities(many.join())).toEqual(many.sort());
});
