import { expect, test } from 'vitest';

import { reportsClick } from './click-reports.ts';

const at = Date.parse('2027-05-04T10:00:00Z');
const click = { pageUrl: 'https://news.example/today?page=2', label: 'Culture', at };

test.each<[string, unknown, boolean]>([
  ['a click with its time', { type: 'click', x: 120, y: 40, t: at - 900 }, true],
  [
    'several, told together as a text',
    { data: JSON.stringify([{ event: 'scroll' }, { event: 'ButtonClicked', url: '/today' }]) },
    true,
  ],
  ['a click on these words, as a form', 'ev=ui.click&el=Culture', true],
  ['a calendar entry for now', { type: 'event', title: 'Lunch', start: new Date(at).toISOString() }, false],
  ['a bookmark', { url: click.pageUrl, title: 'Today', savedAt: at }, false],
  ['a press that the server has to carry out', { rpc: [{ event: 'click', node: 7, clientX: 12 }] }, false],
  ['an order with what was typed', { event: 'click', url: click.pageUrl, email: 'ada@mail.example' }, false],
  ['nothing', undefined, false],
])('%s is told from a report of a click', (_what, body, isReport) => {
  const text = typeof body === 'string' ? body : JSON.stringify(body);
  expect(reportsClick(text, click, ['ada@mail.example'])).toBe(isReport);
});
