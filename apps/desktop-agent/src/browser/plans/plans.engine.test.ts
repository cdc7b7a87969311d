import { expect, onTestFinished, test } from 'vitest';

import { sharedBrowser } from '#shell/testing/shared-browser.ts';
import { browserStepTarget, pressBrowserKey, settleBrowserFieldValue } from './action-contract.ts';

test('a step acts on the visible field, and sees when the page takes a value back', async () => {
  const context = await (await sharedBrowser()).newContext();
  onTestFinished(() => context.close());
  const page = await context.newPage();
  await page.setContent(`<input placeholder="Name" hidden><input placeholder="Name" value="Ada  Byron ">
    <input id="stubborn" value="new" onblur="this.value = 'old'">`);
  await expect(pressBrowserKey(page, 'Enter', browserStepTarget({}))).rejects.toThrow(
    'No visible focused control',
  );

  const name = browserStepTarget({ selector: '#missing', placeholder: 'Name' });
  expect(await settleBrowserFieldValue(page, name, 'Ada Byron', { timeoutMs: 20_000 })).toBe(true);
  expect(await pressBrowserKey(page, 'End', browserStepTarget({}))).toMatchObject({
    target: 'focused-control',
  });
  const stubborn = browserStepTarget({ selector: '#stubborn' });
  expect(await settleBrowserFieldValue(page, stubborn, 'new', { timeoutMs: 500 })).toBe(false);
});
