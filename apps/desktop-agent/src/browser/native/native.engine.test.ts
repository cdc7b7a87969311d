import { afterAll, beforeAll, expect, test, vi } from 'vitest';

import { sendBrowserExecution } from '../execution/progress.ts';
import { withBrowserExecutionOwner } from '../execution-owner.ts';
import { createBrowserOperationCoordinator } from '../locks/coordinator.ts';
import { openTestTabs, type TestTabs } from '../testing/open-test-tabs.ts';
import {
  closePrivateRuntime,
  createPrivateRuntime,
  createRuntimePage,
  selectActiveRuntimePage,
} from './launcher.ts';
import { awaitExpectedPage, nativeBrowserTargetId, resolveNativeBrowserPage } from './page-targets.ts';
import { acquireNativeBrowserRenderLease } from './render-lease.ts';
import { captureBrowserViewport } from './viewport-capture.ts';

let tabs: TestTabs;
beforeAll(async () => {
  tabs = await openTestTabs();
});
afterAll(() => tabs?.close());

test('of two tabs with one address it takes the one that the host names, and none when that is gone', async () => {
  await using one = await tabs.open('Same');
  const other = await tabs.open('Same');
  await other.page.goto(one.page.url());
  const { targetId } = other.view;
  expect(await resolveNativeBrowserPage(tabs.browserRuntime, one.view.targetId)).toBe(one.page);
  expect(await resolveNativeBrowserPage(tabs.browserRuntime, ` ${targetId} `)).toBe(other.page);
  await other[Symbol.asyncDispose]();
  expect(await resolveNativeBrowserPage(tabs.browserRuntime, targetId)).toBeNull();
  // The host has this view, but does not offer it.
  await expect(
    resolveNativeBrowserPage(tabs.browserRuntime, tabs.window.page.targetId),
  ).rejects.toMatchObject({
    code: 'BROWSER_TARGET_NOT_READY',
    retryable: true,
  });
});

test('a page that is still on its way is waited for, and another one is not taken for it', async () => {
  await using tab = await tabs.open('Before');
  const { promise: opening, resolve: open } = Promise.withResolvers<void>();
  const shop = tabs.serve((_, response) => void opening.then(() => response.end('Shop')));
  const other = tabs.serve('Shop');
  const awaitPage = (url: string, timeoutMs?: number) =>
    awaitExpectedPage(
      tab.page,
      { tabId: tab.view.targetId, url, signal: AbortSignal.timeout(60_000) },
      timeoutMs,
    );
  const before = tab.page.url();
  expect(await awaitPage(other)).toBe(other);
  const loading = tab.view.load(shop);
  await vi.waitUntil(() => tab.view.state.loading);
  await expect(awaitPage(shop, 50)).rejects.toThrow('still loading');
  const coming = awaitPage(shop);
  expect(tab.page.url()).toBe(before);
  open();
  expect([await coming, tab.page.url()]).toEqual([shop, shop]);
  await loading;
});

test("private and other tabs are kept apart, and a private reset leaves the user's own", async () => {
  const privately = await createPrivateRuntime(tabs.browserRuntime);
  await using usual = await tabs.open('Usual');
  await using secret = await tabs.open('Secret', { incognito: true });
  const opened = await createRuntimePage(privately);
  await expect.poll(() => privately.context.pages().length).toBe(2);
  expect(tabs.shell.views.byTargetId((await nativeBrowserTargetId(opened))!)?.partition).toBe('private');
  expect(selectActiveRuntimePage(tabs.browserRuntime.context.pages(), `${usual.page.url()}#top`)).toBe(
    usual.page,
  );
  expect(selectActiveRuntimePage(tabs.browserRuntime.context.pages(), secret.page.url())).toBeNull();

  const locks = createBrowserOperationCoordinator();
  await locks.runExclusive(privately.context, async () => {
    await locks.run(usual.page, async () => {});
    await expect(locks.acquire(secret.page, { signal: AbortSignal.timeout(1) })).rejects.toMatchObject({
      code: 'BROWSER_OPERATION_TIMEOUT',
    });
  });

  await withBrowserExecutionOwner('thread-1', () => sendBrowserExecution(privately, secret.page));
  expect(tabs.heard.at(-1)).toMatchObject({
    taskId: 'thread-1',
    incognito: true,
    targetId: secret.view.targetId,
  });
  await closePrivateRuntime(privately);
  expect([opened.isClosed(), secret.page.isClosed()]).toEqual([true, false]);
});

test('a hidden tab believes it is looked at only under a lease, and can be pictured', async () => {
  await using tab = await tabs.open('<body style="background: teal">', { visible: false });
  const hasFocus = () => tab.page.evaluate('document.hasFocus()');
  expect(await hasFocus()).toBe(false);
  const lease = await acquireNativeBrowserRenderLease(tab.page);
  await lease.refresh();
  expect(await hasFocus()).toBe(true);
  const image = await captureBrowserViewport(tab.page, null, { format: 'jpeg' });
  expect([...image.subarray(0, 2)]).toEqual([0xff, 0xd8]);
  await lease.release();
  await expect.poll(hasFocus).toBe(false);
});

test("a tab's dialog is left to the user, and does not keep a new runtime from the other tabs", async () => {
  await using free = await tabs.open(`<iframe src="${tabs.serve('Free', tabs.site.otherOrigin)}"></iframe>`);
  const asking = await tabs.open('Asking');
  await asking.session.close();
  const shown = Promise.withResolvers<(answer: { accept: boolean }) => void>();
  asking.view.answerDialog(() => new Promise(shown.resolve));
  const answer = asking.view.evaluate('confirm("Delete?")');
  const decide = await shown.promise;

  const second = await tabs.launch();
  const page = await vi.waitUntil(() => selectActiveRuntimePage(second.context.pages(), free.page.url()));
  await expect
    .poll(() => Promise.all(page.frames().map((frame) => frame.evaluate('document.body.innerText'))))
    .toEqual(['', 'Free']);
  await second.browser.close();
  decide({ accept: true });
  expect(await answer).toBe(true);
  await asking.view.close();
});
