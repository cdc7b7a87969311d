import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { BrowserTabView } from '../../../../contracts/tabs/chrome/tab-strip.ts';
import { accessibilityFindings } from '../../../../testing/accessibility.ts';
import { type PagesInBrowser, startPagesInBrowser } from '../../../../testing/pages-in-browser.ts';
import { readyHost } from '../../../../testing/ready-host.ts';

let pages: PagesInBrowser;
beforeAll(async () => {
  pages = await startPagesInBrowser();
});
afterAll(() => pages.close());

async function openStrip(colorScheme: 'light' | 'dark' = 'light'): Promise<Page> {
  const viewport = { width: 1200, height: 700 };
  const page = await pages.open({ before: readyHost(), reducedMotion: 'reduce', viewport, colorScheme });
  await page.locator('main.app:not([inert])').waitFor();
  return page;
}

function draw(page: Page, count: number, { active = 0, reversed = false, closingIds = [] as string[] } = {}) {
  const tabs = Array.from({ length: count }, (_, index) => {
    const title = `Page ${index}`;
    return {
      id: `${index}`,
      url: `https://site${index}.example/`,
      title,
      visibleTitle: title,
      isActive: index === active,
    };
  }) as BrowserTabView[];
  return page.evaluate((state) => window.OrvanRenderer.getFeature('browserTabs')?.render(state), {
    tabs: reversed ? tabs.toReversed() : tabs,
    closingIds,
  });
}

const widthOfFirst = async (page: Page) =>
  (await page.locator('.browser-tab').first().boundingBox())?.width ?? 0;

const isActiveInSight = (page: Page) =>
  page.locator('.browser-tab.is-active').evaluate((tab) => {
    const [own, strip] = [tab.getBoundingClientRect(), tab.parentElement?.getBoundingClientRect()];
    return strip && own.left >= strip.left - 1 && own.right <= strip.right + 1;
  });

test.each(['light', 'dark'] as const)(
  'sixty tabs scroll, with the active one in sight (%s)',
  async (scheme) => {
    const page = await openStrip(scheme);
    await draw(page, 60, { active: 40 });
    await expect.poll(() => isActiveInSight(page)).toBe(true);
    await expect.poll(() => page.locator('.browser-tab-more').textContent()).toMatch(/^5\d more$/);
    expect(await accessibilityFindings(page, '.browser-top-row', '.browser-panel-bar')).toEqual([]);
    await draw(page, 60, { active: 40, reversed: true });
    await expect.poll(() => isActiveInSight(page)).toBe(true);
    await draw(page, 59, { active: 40 });
    await page.setViewportSize({ width: 700, height: 700 });
    await expect.poll(() => isActiveInSight(page)).toBe(true);
    await page.setViewportSize({ width: 1200, height: 700 });

    await draw(page, 5);
    await page.locator('.browser-tab-more').waitFor({ state: 'detached' });
    await draw(page, 2);
    await expect.poll(() => widthOfFirst(page)).toBe(232);
  },
);

test('a conversation that is put back before the window is laid out leaves the active tab in sight', async () => {
  const page = await openStrip();
  const setWidth = (flex: string) =>
    page.locator('.browser-tabs-bar').evaluate((bar, flex) => {
      bar.style.flex = flex;
    }, flex);
  await setWidth('0 0 20px');
  await draw(page, 59, { active: 20 });
  await draw(page, 60, { active: 20 });
  await setWidth('');
  await expect.poll(() => isActiveInSight(page)).toBe(true);
});

test('tabs come to rest in a strip of any width', async () => {
  const page = await openStrip();
  await draw(page, 6);
  /** Whether nothing moves for some frames. */
  const rests = () =>
    page.locator('#browser-tab-new').evaluate(async (button) => {
      const places = new Set<number>();
      for (let frame = 0; frame < 12; frame++) {
        await new Promise(requestAnimationFrame);
        places.add(button.getBoundingClientRect().left);
      }
      return places.size === 1;
    });
  for (const fraction of [0.2, 0.4, 0.6, 0.8]) {
    await page.locator('.browser-tabs-bar').evaluate((bar, width) => {
      bar.style.flex = `0 0 ${width}px`;
    }, 900 + fraction);
    await expect.poll(rests).toBe(true);
  }
});

test('tabs keep their width while the pointer stays to close the next one', async () => {
  const page = await openStrip();
  await draw(page, 8);
  await page.locator('.browser-tab-close').first().hover();
  const before = await widthOfFirst(page);
  await draw(page, 8, { closingIds: ['7'] });
  await draw(page, 7);
  expect(await widthOfFirst(page)).toBeCloseTo(before, 0);
  await page.mouse.move(600, 400);
  await expect.poll(() => widthOfFirst(page)).toBeGreaterThan(before + 10);
});

test('the hover card names the tab under the pointer, and goes with it', async () => {
  const page = await openStrip();
  await draw(page, 12);
  await page.getByRole('tab', { name: 'Page 3' }).hover();
  await expect.poll(() => page.getByRole('tooltip').allInnerTexts()).toEqual(['Page 3\nsite3.example']);
  await draw(page, 3);
  expect(await page.getByRole('tooltip').count()).toBe(0);
  expect(await page.evaluate(() => window.OrvanRenderer.getFeature('pageCover')?.isClaimed())).toBe(false);
});
