import { expect, test } from 'vitest';

import { labelsToldApart } from './namesakes.ts';

test.each([
  ['mcp.example.com/', 'Ledger (example.com)'],
  ['eu.ledger.com/', 'Ledger (eu.ledger.com)'],
  ['mcp.ledger.com/sse', 'Ledger (mcp.ledger.com/sse)'],
])('beside the Ledger at mcp.ledger.com/mcp, the one at %s is %s', (address, label) => {
  const app = (at: string) => ({
    label: at.includes('example') ? 'Ledger (example.com)' : 'Ledger',
    domain: at.split('/')[0]?.replace(/^\w+\./, ''),
    endpoint: `https://${at}`,
  });
  const notes = { ...app('mcp.notes.com/'), label: 'Notes (beta)' };
  const labels = labelsToldApart([app('mcp.ledger.com/mcp'), notes, app(address)]);
  expect(labels.slice(1)).toEqual(['Notes (beta)', label]);
  expect(labels[0]).toMatch(/^Ledger \(.+\)$/);
  expect(new Set(labels).size).toBe(3);
});

test('an app called like its site is told from the others of that site', () => {
  const app = (label: string, host: string) => ({
    label,
    domain: 'acme.com',
    endpoint: `https://${host}/mcp`,
  });
  const apps = [app('Acme', 'staging.acme.com'), app('prod (acme.com)', 'prod.acme.com')];
  expect(labelsToldApart(apps)).toEqual(['Acme (staging.acme.com)', 'prod (acme.com)']);
});

test('of two servers on one host that told no name each is told by its whole address', () => {
  const app = (label: string, path: string) => ({
    label,
    domain: 'acme.com',
    endpoint: `https://mcp.acme.com/${path}`,
  });
  const told = ['Acme (mcp.acme.com/home)', 'mcp.acme.com/work'];
  expect(labelsToldApart([app('Acme', 'home'), app('mcp.acme.com', 'work')])).toEqual(told);
  // As they were saved since, and once only one of them is left.
  expect(labelsToldApart([app(told[0]!, 'home'), app(told[1]!, 'work')])).toEqual(told);
  expect(labelsToldApart([app('mcp.acme.com', 'work')])).toEqual(['mcp.acme.com']);
});

test('of two servers on one host one that is called like its site says which it is', () => {
  const app = (label: string, path: string) => ({
    label,
    domain: 'acme.com',
    endpoint: `https://mcp.acme.com/${path}`,
  });
  const told = ['Acme (mcp.acme.com/mcp)', 'ac-me (mcp.acme.com/mcp/work)'];
  expect(labelsToldApart([app('Acme', 'mcp'), app('ac-me (acme.com)', 'mcp/work')])).toEqual(told);
  expect(labelsToldApart([app('ac-me (acme.com)', 'mcp/work')])).toEqual(['ac-me (acme.com)']);
});
