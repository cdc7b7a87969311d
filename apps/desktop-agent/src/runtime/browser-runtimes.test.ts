import { expect, test, vi } from 'vitest';

import { createFakePage } from '../testing/fake-browser.ts';
import { type BrowserPage, createBrowserRuntimes, getRuntimeWithTimeout } from './browser-runtimes.ts';

test('everyone shares one launch, also the one after a failure', async () => {
  const { launcher, browser } = createBrowser();
  launcher.launch.mockRejectedValueOnce(new Error('No display.'));
  await expect(browser.getRuntime()).rejects.toThrow('No display.');
  const [one, other] = await Promise.all([browser.getRuntime(), browser.getRuntime()]);
  expect(one).toBe(other);
  expect(launcher.launch).toHaveBeenCalledTimes(2);
});

test('a browser whose pages were closed gets a new one', async () => {
  const { browser } = createBrowser();
  const runtime = await browser.getRuntime();
  pagesOf(runtime).length = 0;
  expect(await browser.getRuntime()).toBe(runtime);
  expect(runtime.context.pages()).toHaveLength(1);
});

test('a browser that is no longer connected is launched again', async () => {
  const { browser } = createBrowser();
  const runtime = await browser.getRuntime();
  vi.mocked(runtime.browser.isConnected).mockReturnValue(false);
  expect(await browser.getRuntime()).not.toBe(runtime);
});

test('a private browser lasts as long as it has pages', async () => {
  const { launcher, browser } = createBrowser();
  const [one, other] = await Promise.all([browser.getPrivateRuntime(), browser.getPrivateRuntime()]);
  expect(one).toBe(other);
  pagesOf(one).length = 0;
  const next = await browser.getPrivateRuntime();
  expect(next).not.toBe(one);
  await browser.resetPrivateRuntime();
  await browser.resetPrivateRuntime();
  expect(launcher.closePrivate.mock.calls).toEqual([[one], [next]]);
});

test('a slow launch holds up nobody longer than the limit, and goes on', async () => {
  const { launcher, browser } = createBrowser();
  const launch = Promise.withResolvers<Runtime>();
  launcher.launch.mockReturnValueOnce(launch.promise);
  expect(await getRuntimeWithTimeout(browser.getRuntime, 1)).toBeNull();
  const runtime = createRuntime();
  launch.resolve(runtime);
  expect(await getRuntimeWithTimeout(browser.getRuntime)).toBe(runtime);
  expect(launcher.launch).toHaveBeenCalledOnce();
});

test.each([
  [true, 'context'],
  [false, 'browser'],
] as const)('with its own context being %s it closes the %s', async (ownsContext, closed) => {
  const { launcher, browser } = createBrowser();
  const runtime = { ...createRuntime(), ownsContext };
  launcher.launch.mockResolvedValueOnce(runtime);
  await browser.getRuntime();
  await browser.close();
  expect(runtime.context.close).toHaveBeenCalledTimes(closed === 'context' ? 1 : 0);
  expect(runtime.browser.close).toHaveBeenCalledTimes(closed === 'browser' ? 1 : 0);
});

type Runtime = ReturnType<typeof createRuntime>;

function createBrowser() {
  const launcher = {
    launch: vi.fn(async () => createRuntime()),
    createPage: vi.fn(async (runtime: object) => addPage(runtime)),
    createPrivate: vi.fn(async () => createRuntime()),
    closePrivate: vi.fn(async () => {}),
  };
  return { launcher, browser: createBrowserRuntimes(launcher, 'http://127.0.0.1:4787') };
}

function createRuntime() {
  const pages = [createFakePage()];
  return {
    context: { pages: () => pages, newPage: async () => createFakePage(), close: vi.fn(async () => {}) },
    browser: { contexts: () => [], isConnected: vi.fn(() => true), close: vi.fn(async () => {}) },
    ownsContext: true,
    sessionMode: 'launched',
  };
}

function addPage(runtime: object): BrowserPage {
  const page = createFakePage();
  pagesOf(runtime).push(page);
  return page;
}

function pagesOf(runtime: object): BrowserPage[] {
  return (runtime as Runtime).context.pages();
}
