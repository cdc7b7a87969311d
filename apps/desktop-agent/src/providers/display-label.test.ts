import { expect, test } from 'vitest';

import { providerDisplayLabel } from './display-label.ts';

test.each([
  ['mcp.acme.com', 'Acme'],
  ['mcp.acme.app', 'Acme'],
  ['mcp.acme.co.uk', 'Acme'],
  ['com.acme/ledger', 'Ledger'],
  ['Acme Inc. Server', 'Acme Inc. Server'],
  ['', 'the connected provider'],
])('%s is called %s', (label, name) => {
  expect(providerDisplayLabel({ label })).toBe(name);
});
