/*
 * Checks tab rules that work on plain values: where a linked page is inserted, which addresses may
 * open, what a tab keeps of its history, zoom steps and names. All but the history test are tables
 * with the expected results in the last columns. That one casts a plain object to Tab, so any
 * further member that keptPageOf comes to read is undefined there.
 */
import { expect, it } from 'vitest';

import { comparableBrowserUrl } from '#shared/tabs/addresses.ts';
import { nextBrowserZoom } from '#shared/tabs/zoom.ts';
import { linkedPageInsertionIndex } from './arranging.ts';
import { linkedPageTargetAllowed } from './links.ts';
import { browserFileUrl } from './local-files.ts';
import { keptPageOf, type Tab, untitledPageName } from './tab.ts';

it.each([
  ['foreground-tab', 'a', 1],
  ['background-tab', 'a', 3],
  ['background-tab', 'y', 5],
  ['background-tab', 'gone', 5],
] as const)('puts a %s of %s at %i', (disposition, sourceId, index) => {
  // c descends from a through b, so a background page of a lands after both, at 3. x and y name
  // each other as opener, a loop that must still end.
  const openers: Record<string, string> = { b: 'a', c: 'b', x: 'y', y: 'x' };
  const link = { orderedIds: ['a', 'b', 'c', 'x', 'y'], openerIdFor: (id: string) => openers[id] };
  expect(linkedPageInsertionIndex({ ...link, sourceId, disposition })).toBe(index);
});

it('keeps no address that a page has given up for the next one, unless the tab is being sent there', () => {
  const [first, second] = ['https://maps.test/#1', 'https://maps.test/#2'];
  const history = { entries: [{ url: first, title: '' }], current: 0 };
  const tab = { currentUrl: second, pendingUrl: '', view: { state: { title: 'Map' } }, history };
  const kept = (more: object) => keptPageOf({ ...tab, ...more } as unknown as Tab).history?.entries;
  // With nothing pending, historyOfShown replaces the only entry by #2. With #2 pending, historyAt
  // keeps #1 and appends #2 as the current entry.
  expect(kept({})).toEqual([{ url: second, title: 'Map' }]);
  expect(kept({ currentUrl: first, pendingUrl: second })).toMatchObject([{ url: first }, { url: second }]);
});

it.each([
  ['about:blank', true, true],
  ['about:srcdoc', false, false],
  ['javascript:alert(1)', false, false],
  ['data:text/html,x', false, false],
  ['file:///home/me/plan.pdf', false, true],
  ['file:///home/me/notes.txt', false, false],
])('lets a website open %s: %s, and a local page: %s', (url, fromWebsite, fromFile) => {
  expect(linkedPageTargetAllowed(url)).toBe(fromWebsite);
  expect(linkedPageTargetAllowed(url, { fileUrlAllowed: true })).toBe(fromFile);
});

it.each([
  ['file:///home/me/A%20plan.PDF#page=2', 'file:///home/me/A%20plan.PDF#page=2'],
  ['/home/me/page.xhtml', 'file:///home/me/page.xhtml'],
  ['file://server/share/plan.pdf', ''],
  ['file:///etc/passwd%00.html', ''],
  ['file:///etc/passwd?.html', ''],
])('takes %s for the local page "%s"', (value, url) => {
  expect(browserFileUrl(value)).toBe(url);
});

// toBe compares exactly, and 1.1 + 0.1 gives 1.2000000000000002 in floating point, so a bare sum
// would fail the first row.
it.each([
  [1.1, 'in', 1.2],
  [1.95, 'in', 2],
  [0.55, 'out', 0.5],
  [1.7, 'reset', 1],
] as const)('zooms from %d %s to %d', (factor, action, next) => {
  expect(nextBrowserZoom(factor, action)).toBe(next);
});

it.each([
  ['https://a.example/docs/?q=1#top', 'https://a.example/docs?q=1'],
  ['https://a.example', 'https://a.example/'],
  ['file:///plan.pdf', ''],
])('compares %s as "%s"', (url, comparable) => {
  expect(comparableBrowserUrl(url)).toBe(comparable);
});

// The lone % makes decodeURIComponent throw, so pdfName returns the raw name.
it.each([
  ['https://shop.example/files/Invoice%2012.PDF?dl=1', 'Invoice 12.PDF'],
  ['https://shop.example/100%.pdf', '100%.pdf'],
  ['https://shop.example/orders.html', 'shop.example'],
  ['file:///home/me/My%20plan.pdf', 'My plan.pdf'],
  ['about:blank', 'New tab'],
])('calls the untitled page %s %s', (address, name) => {
  expect(untitledPageName(address)).toBe(name);
});
