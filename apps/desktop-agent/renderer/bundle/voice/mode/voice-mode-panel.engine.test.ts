import { afterAll, beforeAll, expect, test } from 'vitest';
import { type PagesInBrowser, startPagesInBrowser } from '../../../testing/pages-in-browser.ts';
import { readyHost } from '../../../testing/ready-host.ts';

let pages: PagesInBrowser;
beforeAll(async () => {
  pages = await startPagesInBrowser();
});
afterAll(() => pages.close());

test('the lines of an answer stay apart, so that no amount runs into the next number', async () => {
  const page = await pages.open({ before: readyHost() });
  await page.locator('#start-command').waitFor();
  const answer = '1. Spoons of flour: 6\n2. Eggs: 2';
  await page.evaluate((message) => {
    const { getFeature, surfaceState } = window.OrvanRenderer;
    surfaceState('voiceMode').patch('voice-mode-panel', { hidden: false });
    getFeature('voiceModePresentation')?.render('completed', { message });
  }, answer);
  expect(await page.locator('#voice-mode-copy').innerText()).toBe(answer);
});
