import { expect, test, vi } from 'vitest';
import { BLANK_URL } from '#shared/tabs/addresses.ts';
import { type RetirementParts, retireDownloadTabOnCompletion } from './download-tabs.ts';

type Given = Parameters<typeof retireDownloadTabOnCompletion>;

const FILE = 'https://shop.example/invoice.pdf';
const OTHER = 'https://news.example/';

test.each([
  ['the page had opened the tab', { pendingUrl: FILE, navigationUrl: '' }, FILE, true],
  ['the host was loading the file', { pendingUrl: FILE, navigationUrl: FILE }, '', true],
  ['the host has heard already that it is a download', { pendingUrl: '', navigationUrl: FILE }, '', true],
  ['the person goes on to another address there', { pendingUrl: FILE, navigationUrl: FILE }, OTHER, false],
])('a tab that was only for a download closes with it: %s', async (_, addresses, pendingUrl, closes) => {
  const done = Promise.withResolvers<void>();
  const closeBrowserPage = vi.fn(async () => {});
  const tab = {
    id: 'file',
    openerId: 'shop',
    currentUrl: BLANK_URL,
    view: { on: () => () => {} },
    ...addresses,
  };
  const tabs = {
    isLive: () => true,
    get: () => ({ userVisible: true }),
    windowOf: () => 'window',
    selectedIn: () => undefined,
    closeBrowserPage,
  };
  const download = {
    urlChain: [FILE],
    on: (_event: string, tell: (state: { phase: string }) => void) =>
      void done.promise.then(() => tell({ phase: 'completed' })),
  };
  const given = [download, tab, { tabs } as unknown as RetirementParts];
  retireDownloadTabOnCompletion(...(given as unknown as Given));
  tab.pendingUrl = pendingUrl;
  done.resolve();
  await done.promise;
  await new Promise((resolve) => setImmediate(() => setImmediate(resolve)));
  expect(closeBrowserPage).toHaveBeenCalledTimes(Number(closes));
});
