import { setTimeout as sleep } from 'node:timers/promises';
import { chromium } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { startTestCore } from '../testing/test-shell.ts';
import { startTestSite } from '../testing/test-site.ts';
import { createAutomation } from './automation.ts';

test('automation types in a hidden view while the person types in another, and neither loses a key', async () => {
  await using site = await startTestSite({
    '/field': `<input style="position: fixed; inset: 0">
      <script>seen = ''; addEventListener('keydown', ({ key }) => seen += key, true)</script>`,
  });
  await using core = await startTestCore();
  const { windows, views } = core.parts;
  const window = await windows.open({ title: 'Test', show: 'focused', page: { partition: 'ui' } });
  const bounds = { x: 0, y: 0, width: 600, height: 400 };
  const hidden = await views.create({ window, partition: 'web', visible: false, bounds });
  await Promise.all([window.page.load(`${site.origin}/field`), hidden.load(`${site.otherOrigin}/field`)]);
  await hidden.keepRendering();
  await window.page.pointer({ type: 'click', x: 20, y: 10 });
  await expect.poll(() => window.page.state.focused).toBe(true);

  const offers = (view: unknown) => view === hidden;
  const endpoint = await createAutomation(core.internals, views).open({ port: 0, secret: 'test', offers });
  onTestFinished(endpoint.close);
  const page = (await chromium.connectOverCDP(endpoint.url)).contexts()[0]!.pages()[0]!;
  const field = page.getByRole('textbox');
  const typed = () => window.page.evaluate('document.querySelector("input").value');

  // As the system sends them: to whichever view has the keyboard.
  const keyboard = core.internals.sessions.session(window.page);
  const [mine, theirs] = ['thequickbrownfoxjumpsoverthelazydog', '0123456789'];
  async function typeMine() {
    // Nobody waits for a letter to appear.
    for (const key of mine) {
      void keyboard.send('Input.dispatchKeyEvent', { type: 'keyDown', key, text: key });
      void keyboard.send('Input.dispatchKeyEvent', { type: 'keyUp', key });
      await sleep(120);
    }
  }
  await Promise.all([field.pressSequentially(theirs), typeMine()]);
  await expect.poll(async () => String(await typed()).length).toBe(mine.length);
  expect([await typed(), await field.inputValue(), await page.evaluate('seen')]).toEqual([
    mine,
    theirs,
    theirs,
  ]);
});
