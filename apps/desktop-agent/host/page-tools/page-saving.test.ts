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

test('a PDF that answered a form is not asked for again, and the person hears how to keep it', async () => {
  const [downloadTo, message] = [vi.fn(), vi.fn(async () => ({ button: 0, checked: false }))];
  const saving = createPageSaving(
    { saveFile: vi.fn(), message },
    { downloadTo, recordDirectDownload: vi.fn() },
  );
  const view = { state: { title: '' }, evaluate: async () => 'application/pdf' };
  const currentUrl = 'https://shop.test/invoice';
  await saving.saveBrowserPage({ view, currentUrl, answersForm: true } as unknown as Tab);
  expect(downloadTo).not.toHaveBeenCalled();
  expect(message).toHaveBeenCalledWith(
    expect.objectContaining({ detail: expect.stringContaining('download button') }),
  );
});
