import { afterEach, expect, test, vi } from 'vitest';
import { copyText } from './copy-text.ts';

afterEach(() => vi.unstubAllGlobals());

test.each([
  ['the host', async () => ({ ok: true }), 0],
  ['the page, where the host refuses', async () => ({ ok: false }), 1],
  ['the page, where the host fails', () => Promise.reject(new Error()), 1],
  ['the page, where the host can’t', undefined, 1],
])('a text is copied by %s', async (_who, writeClipboardText, copiedByPage) => {
  const writeText = vi.fn(async () => undefined);
  vi.stubGlobal('window', { orvanBrowser: { writeClipboardText } });
  vi.stubGlobal('navigator', { clipboard: { writeText } });
  await copyText('text');
  expect(writeText).toHaveBeenCalledTimes(copiedByPage);

  writeText.mockRejectedValue(new Error('Denied.'));
  const copied = await copyText('text').then(
    () => true,
    () => false,
  );
  expect(copied).toBe(copiedByPage === 0);
});
