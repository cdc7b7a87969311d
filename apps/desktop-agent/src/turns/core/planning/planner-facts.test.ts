/*
 * Checks readOpenTabs in both of its ways: from the pages of the runtime when no host is there,
 * and from the host's own list when one is present.
 */
import { expect, test } from 'vitest';

import { createFakePage, createFakeRuntime } from '../../../testing/fake-browser.ts';
import { readOpenTabs } from './planner-facts.ts';

test('the planner hears of a file on this machine only while it is on screen, and by the name that the person sees', async () => {
  const served = (path: string) => `http://file-${'0f'.repeat(16)}.localhost${path}`;
  const pages = ['https://shop.example/', served('/home/ada/manual.pdf'), served('/home/ada/letter.html')];
  const runtime = createFakeRuntime(pages.map((url) => createFakePage(url)));
  const shop = { title: '', url: 'https://shop.example/' };
  const manual = 'file:///home/ada/manual.pdf';
  // With the shop on screen, both files drop out, since neither is a web address nor the active
  // one.
  expect(await readOpenTabs(runtime, shop.url)).toEqual([{ ...shop, active: true }]);
  expect(await readOpenTabs(runtime, manual)).toEqual([
    { ...shop, active: false },
    { title: '', url: manual, active: true },
  ]);
});

test('the host tells the tabs with their titles, in the order of the strip', async () => {
  const tabs = ['Hall One', 'Garden House'].map((title) => ({
    title,
    url: 'https://halls.example/p?id=4711',
  }));
  const host = { present: true, request: async () => ({ tabs }) };
  const runtime = Object.assign(createFakeRuntime([]), { host });
  // With no active address no tab is active. Both tabs share one address and still stay apart,
  // with places 1 and 2.
  expect(await readOpenTabs(runtime as unknown as Parameters<typeof readOpenTabs>[0], null)).toEqual(
    tabs.map((tab, index) => ({ ...tab, active: false, place: index + 1 })),
  );
});
