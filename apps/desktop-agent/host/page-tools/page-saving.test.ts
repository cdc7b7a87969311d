import { expect, test, vi } from 'vitest';

import type { Tab } from '../tabs/contract.ts';
import { createPageSaving } from './page-saving.ts';

test.each([
  ['application/pdf', 'https://shop.test/invoice?id=7', 'invoice.pdf', true],
  ['text/plain', 'https://shop.test/notes.md', 'notes.md', true],
  ['text/html', 'https://shop.test/notes.md', 'Issue #7.html', false],
])('%s at %s is saved as %s', async (contentType, currentUrl, name, isFile) => {
  const downloadTo = vi.fn();
  const savePage = vi.fn();
  const saveFile = vi.fn(async ({ defaultPath }) => defaultPath);
  const view = { state: { title: 'Issue #7' }, evaluate: async () => contentType, savePage };
  const saving = createPageSaving(
    { saveFile, message: vi.fn() },
    { downloadTo, recordDirectDownload: vi.fn() },
  );
  await saving.saveBrowserPage({ view, currentUrl, incognito: true } as unknown as Tab);
  const path = expect.stringMatching(new RegExp(`[/\\\\]${name}$`));
  expect(downloadTo.mock.calls).toEqual(isFile ? [[view, currentUrl, path]] : []);
  expect(savePage.mock.calls).toEqual(isFile ? [] : [[path]]);
});
