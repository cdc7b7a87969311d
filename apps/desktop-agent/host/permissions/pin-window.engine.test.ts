import { expect, test, vi } from 'vitest';
import { startTestShell } from '#shell/testing/test-shell.ts';
import { createPinPrompt } from './pin-window.ts';

test('the PIN window answers what was typed, and goes when its question is withdrawn', async () => {
  await using started = await startTestShell();
  const { windows } = started.shell;
  const parent = await windows.open({ title: 'Test', show: 'focused', page: { partition: 'ui' } });
  const question = new AbortController();
  const ask = createPinPrompt(windows, { newWindowBackground: () => ({}) });

  async function open() {
    const answer = ask('<b>Scale</b>', parent, question.signal);
    const page = await vi.waitUntil(async () => {
      const page = windows.all.find((window) => window !== parent)?.page;
      return (
        (await page?.evaluate('document.hasFocus() && document.activeElement?.id').catch(() => '')) ===
          'secret' && page
      );
    });
    return { answer, page };
  }

  const first = await open();
  expect(await first.page.evaluate('document.querySelector("p").textContent')).toBe('<b>Scale</b>');
  await first.page.insertText('0420');
  // The window may be gone before the key is up again.
  await first.page.press({ key: 'Enter' }).catch(() => {});
  expect(await first.answer).toBe('0420');

  const second = await open();
  question.abort();
  expect(await second.answer).toBeUndefined();
  await expect.poll(() => windows.all.length).toBe(1);
});
