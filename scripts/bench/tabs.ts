import { setTimeout as pause } from 'node:timers/promises';
import { chromium, type Page } from 'playwright-core';

import type { PageMethods } from '#shared/contracts/host.ts';
import { findBrowser } from '#shell/find-browser.mjs';
import { startTestSite } from '#shell/testing/test-site.ts';
import { serveTodomvc, todomvc } from '../../tests/peers/todomvc.ts';
import { type Measurement, median, type Subject } from '../measurement.ts';

export const measurements: readonly Measurement[] = [
  { name: 'New tab ready for typing', goal: 'under 100 ms', measure: newTab },
  { name: 'Switch of tabs', goal: 'under 50 ms', measure: switchTabs },
  { name: 'Page of 100 requests loaded', goal: 'at most 1.25 times the engine alone', measure: manyRequests },
  { name: 'Script-heavy page loaded', goal: 'at most 1.1 times the engine alone', measure: muchScript },
];

const ROUNDS = 15;
const BOUNDS = { x: 0, y: 100, width: 1000, height: 600 };
/** A person opens the next tab no sooner, and the spare view is back by then. */
const BETWEEN_NEW_TABS_MS = 1_000;

type HostInPage = { readonly orvanBrowser: Required<PageMethods> };

/** From the UI's request until the tab is saved, presented and the UI has the keyboard. */
async function newTab({ window }: Subject): Promise<string> {
  const times: number[] = [];
  for (let round = 0; round < 9; round++) {
    await pause(BETWEEN_NEW_TABS_MS);
    times.push(
      await window.evaluate(async (bounds) => {
        const host = (globalThis as unknown as HostInPage).orvanBrowser;
        const start = performance.now();
        const { id } = await host.create({ addressEntry: true, bounds });
        await host.focusShell();
        const time = performance.now() - start;
        await host.closePage(id);
        return time;
      }, BOUNDS),
    );
  }
  return `${median(times).toFixed(0)} ms`;
}

/** From the UI's request until the page that was hidden paints again. */
async function switchTabs(subject: Subject): Promise<string> {
  await using site = await startTestSite();
  await using one = await openTab(subject, `${site.origin}/one`);
  await using other = await openTab(subject, `${site.origin}/other`);
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const { id, page } = round % 2 ? other : one;
    const painted = await page.evaluateHandle(() => ({
      at: new Promise<number>((resolve) => requestAnimationFrame(() => resolve(Date.now()))),
    }));
    const start = await subject.window.evaluate(
      async (id, bounds) => {
        const host = (globalThis as unknown as HostInPage).orvanBrowser;
        const start = Date.now();
        const { token } = await host.beginSurfacePresentation({ tabId: id });
        await host.commitSurfacePresentation({ token, pageId: id, bounds });
        return start;
      },
      id,
      BOUNDS,
    );
    const time = (await painted.evaluate(({ at }) => at)) - start;
    if (time < 0) return 'not measured: the hidden page goes on painting';
    times.push(time);
    await pause(200);
  }
  return `${median(times).toFixed(0)} ms`;
}

async function manyRequests(subject: Subject): Promise<string> {
  const pictures = Array.from({ length: 100 }, (_, index) => `<img src="/dot.svg?${index}">`);
  await using site = await startTestSite({
    '/gallery': `<!doctype html><title>Gallery</title>${pictures.join('')}`,
    '/dot.svg': (_, response) => {
      response.writeHead(200, { 'content-type': 'image/svg+xml', 'cache-control': 'no-store' });
      response.end('<svg xmlns="http://www.w3.org/2000/svg" width="8" height="8"><circle r="4"/></svg>');
    },
  });
  return await compareLoads(subject, `${site.origin}/gallery`);
}

async function muchScript(subject: Subject): Promise<string> {
  if (!todomvc) return 'not measured: the to-do lists are not installed';
  await using site = await serveTodomvc();
  return await compareLoads(subject, site.url('emberjs'));
}

/** Loads the page in a tab and in the plain engine by turns, and lets the page itself say how long it took. */
async function compareLoads(subject: Subject, url: string): Promise<string> {
  await using browser = await chromium.launch({ executablePath: findBrowser() ?? '' });
  const plain = await browser.newPage({ viewport: BOUNDS });
  await plain.goto(url);
  await using tab = await openTab(subject, url);
  const [ours, alone]: [number[], number[]] = [[], []];
  for (let round = 0; round < ROUNDS; round++) {
    ours.push(await loadTime(tab.page, `${url}?${round}`));
    alone.push(await loadTime(plain, `${url}?${round}`));
  }
  const times = (median(ours) / median(alone)).toFixed(2);
  return `${median(ours).toFixed(0)} ms, the engine alone ${median(alone).toFixed(0)} ms: ${times} times`;
}

async function loadTime(page: Page, url: string): Promise<number> {
  await page.goto(url);
  return page.evaluate(
    () => (performance.getEntriesByType('navigation')[0] as PerformanceNavigationTiming).loadEventStart,
  );
}

async function openTab({ application, window }: Subject, url: string) {
  const browser = await application.browser();
  const { id } = await window.evaluate(
    (url, bounds) => (globalThis as unknown as HostInPage).orvanBrowser.create({ url, bounds }),
    url,
    BOUNDS,
  );
  const close = () =>
    window.evaluate((id) => (globalThis as unknown as HostInPage).orvanBrowser.closePage(id), id);
  for (;;) {
    const page = browser
      .contexts()
      .flatMap((context) => context.pages())
      .find((one) => one.url().startsWith(url));
    if (page) return { id, page, [Symbol.asyncDispose]: async () => void (await close()) };
    await pause(20);
  }
}
