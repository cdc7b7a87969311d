import { expect, test } from 'vitest';
import { plainIcon } from '../engine/plain-icon.ts';
import { startTestShell } from '../testing/test-shell.ts';

test('one write carries every form of a content, and the next one replaces them all', async () => {
  await using started = await startTestShell();
  const { clipboard } = started.shell;
  await expect(clipboard.readText()).rejects.toMatchObject({ code: 'gone' });
  await started.openWindow();

  await clipboard.write({ text: 'Grüße', html: '<b>Grüße</b>', png: plainIcon(8) });
  const { text, html, png } = await clipboard.read();
  expect([text, html]).toEqual(['Grüße', expect.stringContaining('<b>Grüße</b>')]);
  expect(Buffer.from(png ?? []).toString('latin1')).toContain('PNG');

  await clipboard.write({ text: 'only text' });
  expect(await clipboard.read()).toEqual({ text: 'only text' });
  await clipboard.clear();
  expect(await clipboard.readText()).toBe('');
});
