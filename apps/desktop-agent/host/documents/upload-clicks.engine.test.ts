import type { Page } from 'playwright-core';
import { beforeAll, expect, test } from 'vitest';

import { sharedBrowser } from '#shell/testing/shared-browser.ts';
import { documentUploadClickInterceptor, isUploadAwaited } from './upload-clicks.in-page.ts';

const FORM = `<label id="label">Résumé <input type="file" id="file"></label>
  <button id="own" onclick="file.click()">Browse</button>
  <input id="phone"><p id="editor" contenteditable>Letter</p><p id="text">Text</p>`;

let page: Page;
beforeAll(async () => {
  page = await (await sharedBrowser()).newPage();
  return () => page.close();
});

test.each([
  ['#file', [], true],
  ['#label', [], true],
  ['#own', ['#file'], true],
  ['#file', ['#text'], true],
  ['#file', ['#phone'], false],
  ['#own', ['#editor'], false],
  ['#file', ['#phone', '#file'], true],
])(
  'after a click on %s and then on %j somebody still waits for the file picker: %s',
  async (first, then, expected) => {
    await page.setContent(FORM);
    await page.evaluate(`(${documentUploadClickInterceptor})({
    askUnseen: () => true,
    request: (_channel, question) => new Promise(() => (globalThis.asked = question.requestId)),
  })`);
    const position = first === '#label' ? { x: 3, y: 8 } : undefined;
    await page.click(first, position && { position });
    for (const place of then) await page.click(place);
    expect(await page.evaluate(`(${isUploadAwaited})(globalThis.asked)`)).toBe(expected);
  },
);
