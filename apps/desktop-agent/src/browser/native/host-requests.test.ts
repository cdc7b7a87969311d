import { afterEach, expect, test, vi } from 'vitest';

import type { RuntimeToHostMessage } from '#shared/processes/messages.ts';
import { createFakeHost } from '../../runtime/fake-host.ts';
import { createHostLink } from '../../runtime/host-link.ts';
import { createFakePage, createFakeRuntime } from '../../testing/fake-browser.ts';
import { appendDevToolsEvidence, collectAskDevToolsContext } from './devtools-context.ts';
import { resolveNativeBrowserPage } from './page-targets.ts';
import { acquireNativeBrowserRenderLease } from './render-lease.ts';
import { captureBrowserViewport } from './viewport-capture.ts';

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** A tab with the target "T", and a host that gives these answers in turn and then falls silent. */
function createTab(...answers: object[]) {
  const session = {
    send: async () => ({ targetInfo: { type: 'page', targetId: 'T' } }),
    detach: async () => {},
  };
  const page = createFakePage('https://shop.example/', { newCDPSession: async () => session });
  const host = createFakeHost();
  const send = (message: RuntimeToHostMessage & { requestId: string }) => {
    host.heard.push(message);
    const answer = answers.shift();
    const { type, requestId } = message;
    if (answer) host.say({ type: `${type}-result`, requestId, targetId: 'T', ...answer } as never);
  };
  const transport = createHostLink(Object.assign(host.channel, { send }));
  const runtime = { ...createFakeRuntime([page]), sessionMode: 'native_cdp', host: transport };
  return { page, host, transport, runtime };
}

/** How the work fails when all the time in the world passes. */
async function failureOf(work: () => Promise<unknown>): Promise<unknown> {
  vi.useFakeTimers();
  const failure = work().catch((error) => error);
  await vi.advanceTimersByTimeAsync(20_000);
  return failure;
}

test('a capture asks again until there is an image, and logs each reason once', async () => {
  const log = vi.spyOn(console, 'info').mockImplementation(() => {});
  const waiting = { status: 'waiting', reason: 'navigation_pending', image: null };
  const tooLarge = { status: 'ready', reason: null, image: new Uint8Array(12 * 1024 * 1024 + 1) };
  const { page, transport } = createTab(waiting, waiting, tooLarge, { image: Uint8Array.of(1, 2) });
  expect([...(await captureBrowserViewport(page, null, { transport }))]).toEqual([1, 2]);
  expect(log.mock.calls.map(([line]) => JSON.parse(line).reason)).toEqual([
    'navigation_pending',
    'target_unavailable',
  ]);
});

test.each([
  ['never answers', [], 'browser_capture_pending', 5],
  [
    'pictures another tab',
    [{ targetId: 'other', image: Uint8Array.of(1) }],
    'browser_capture_unavailable',
    1,
  ],
])('a capture fails when the host %s', async (_, answers, code, requests) => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  const { page, host, transport } = createTab(...answers);
  expect(await failureOf(() => captureBrowserViewport(page, null, { transport }))).toMatchObject({ code });
  expect(host.heard).toHaveLength(requests);
});

test.each([
  [[], 'is still preparing'],
  [[{ token: null }], 'is unavailable'],
])('a lease that is not granted is given back under the id of its request', async (answers, message) => {
  const { page, host, transport } = createTab(...answers);
  const failure = await failureOf(() => acquireNativeBrowserRenderLease(page, null, { transport }));
  expect(failure).toMatchObject({
    code: 'browser_capture_pending',
    message: expect.stringContaining(message),
  });
  const [acquire, release] = host.of('orvan-browser:render-lease');
  expect(release).toEqual({ type: acquire?.type, requestId: acquire?.requestId, operation: 'release' });
});

test('a lease is released once, and then no longer refreshed', async () => {
  const { page, host, transport } = createTab({ token: 'first' }, { token: 'second' });
  const lease = await acquireNativeBrowserRenderLease(page, null, { transport });
  for (const step of [lease.refresh, lease.release, lease.release, lease.refresh]) await step();
  const told = host
    .of('orvan-browser:render-lease')
    .map((message) => ('token' in message ? message.token : '?'));
  expect(told).toEqual(['?', '?', 'second', 'first']);
});

test('a silent host does not make a tab count as gone', async () => {
  const { runtime } = createTab();
  const failure = await failureOf(() => resolveNativeBrowserPage(runtime, 'tab-1'));
  expect(failure).toMatchObject({ code: 'BROWSER_TARGET_NOT_READY' });
});

test('without a runtime a tab does not count as gone either', async () => {
  const failure = await failureOf(() => resolveNativeBrowserPage(null, 'tab-1'));
  expect(failure).toMatchObject({
    code: 'BROWSER_TARGET_NOT_READY',
    message: expect.stringContaining('could not reach your tabs'),
  });
});

test('whoever asks for work in a page that has crashed reads that it has to be reloaded', async () => {
  const { runtime } = createTab({ available: true, crashed: true, targetId: null });
  const failure = await failureOf(() => resolveNativeBrowserPage(runtime, 'tab-1'));
  expect(failure).toMatchObject({
    code: 'BROWSER_TARGET_NOT_READY',
    message: expect.stringContaining('Reload it'),
  });
});

test("the developer tools' context joins the evidence only of the page that it was asked for", async () => {
  const context = { console: [], network: [], unavailable: ['x'.repeat(20_000)] };
  const { page, runtime } = createTab({ context }, { context });
  const evidence = appendDevToolsEvidence(
    { visibleText: 'Shop' },
    await collectAskDevToolsContext(runtime, page),
  );
  expect(evidence.contextPartial).toBe(true);
  expect(evidence.visibleText.split('\n').map(({ length }) => length)).toEqual([
    4,
    0,
    expect.any(Number),
    16_000,
  ]);

  const late = collectAskDevToolsContext(runtime, page);
  await page.goto('https://bank.example/');
  expect(await late).toBeNull();
});
