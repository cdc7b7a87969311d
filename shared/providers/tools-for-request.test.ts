/*
 * Checks which tools are chosen when a request fits few of many.
 */
import { expect, test } from 'vitest';

import { toolsForRequest } from './tools-for-request.ts';

test.each([
  ['delete the note about the plumber', ['notes.list', 'notes.remove']],
  ['which invoices are unpaid?', ['getInvoice']],
])('of many tools "%s" finds those that it speaks of', (request, found) => {
  // They come first, so that mere position would choose them; sharing no word, they score 0.
  const others = Array.from({ length: 5 }, (_, at) => ({ name: `reports.print${at}` }));
  const tools = [...others, { name: 'notes.list' }, { name: 'notes.remove' }, { name: 'getInvoice' }];
  const names = toolsForRequest(tools, request, found.length).map(({ name }) => name);
  expect(names).toEqual(found);
});
