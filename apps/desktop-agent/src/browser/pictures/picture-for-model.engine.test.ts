import { createCanvas, loadImage } from '@napi-rs/canvas';
import { afterAll, beforeAll, expect, test } from 'vitest';

import { acquireNativeBrowserRenderLease } from '../native/render-lease.ts';
import { captureBrowserViewport } from '../native/viewport-capture.ts';
import { openTestTabs, type TestTabs } from '../testing/open-test-tabs.ts';
import { pictureForModel } from './picture-for-model.ts';

let tabs: TestTabs;
beforeAll(async () => {
  tabs = await openTestTabs();
});
afterAll(() => tabs?.close());

const INSIDE = `<body style='margin: 0'><i>PIN: </i><b class='secret'>4711</b>`;
const PAGE = `<style>b { background: #0f0 }</style>
  <p>Your API key: <b class="secret">wk9f8e7d6c5b4a39281706</b> for <b class="plain">order 4712</b>
  <p><input class="secret" name="pin" value="4713"><input class="plain" value="Oak Street 12">
  <p><textarea class="secret">The wifi password is Kiwi9988</textarea>
  <p><iframe srcdoc="${INSIDE}"></iframe>`;

test('a picture for a model shows no secret, and all the rest', async () => {
  await using tab = await tabs.open(PAGE, { visible: true });
  const { page } = tab;
  await acquireNativeBrowserRenderLease(page);
  const image = await loadImage(await pictureForModel(page, 'png', () => captureBrowserViewport(page)));
  const context = createCanvas(image.width, image.height).getContext('2d');
  context.drawImage(image, 0, 0);

  async function colorsOf(selector: string, frame = page.mainFrame()): Promise<number[]> {
    const boxes = await Promise.all((await frame.locator(selector).all()).map((one) => one.boundingBox()));
    return boxes.map((box) => {
      const { x = 0, y = 0, width = 0, height = 0 } = box ?? {};
      const { data } = context.getImageData(x + 2, y + 2, width - 4, height - 4);
      return new Set(new Uint32Array(data.buffer)).size;
    });
  }
  expect(await colorsOf('.secret')).toEqual([1, 1, 1]);
  expect(await colorsOf('.secret', page.frames()[1])).toEqual([1]);
  for (const colors of await colorsOf('.plain')) expect(colors).toBeGreaterThan(1);
});
