import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { BRIDGE_CALL_CHANNEL } from '#shared/bridge/protocol.ts';
import type { HostRequest } from '#shared/processes/messages.ts';
import { startTestShell, type TestShell } from '#shell/testing/test-shell.ts';
import { startTestSite, type TestSite } from '#shell/testing/test-site.ts';
import type { PageScript, ShellWindow } from '#shell/types/index.ts';
import { type Bridge, createBridge } from './bridge.ts';
import { pageBridgeScript } from './page/page-bridge.ts';

/** The bare connection, for pages that don't keep to the rules. */
const smuggled: PageScript = {
  world: 'page',
  frames: 'all',
  channels: pageBridgeScript().channels,
  source: '(connection) => { window.connection = connection; }',
};

let site: TestSite;
let started: TestShell;
let bridge: Bridge;
let windows: readonly [ShellWindow, ShellWindow];
/** What a route does; it ends when it answers. */
let route: (call: HostRequest<'orvan-api:dispatch'>) => void = () => {};
const cancelled = vi.fn();

beforeAll(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  site = await startTestSite({
    '/early': '<script>window.theme = orvanBrowser.getTheme().mode</script>',
    '/framed': '<iframe src="/inner"></iframe>',
  });
  started = await startTestShell();
  windows = await Promise.all([openWindow(), openWindow()]);
  bridge = createBridge({
    shell: started.shell,
    surfaces: {
      frontendUrl: `${site.origin}/`,
      frontendAbsence: undefined,
      currentWindow: windows[0],
      workspaceWindows: windows,
      voiceOverlay: undefined,
      internalDocuments: [],
      activateWorkspaceWindow: () => true,
    },
    runtime: {
      send(message) {
        if (message.type === 'orvan-api:dispatch') queueMicrotask(() => route(message));
        if (message.type === 'orvan-api:cancel') cancelled(message.requestId);
        return true;
      },
    },
  });
  bridge.settingIpc.answer('getTheme', () => ({ mode: 'dark', resolved: 'dark' }) as const, null);
});

afterAll(async () => {
  await started[Symbol.asyncDispose]();
  await site[Symbol.asyncDispose]();
});

function openWindow(): Promise<ShellWindow> {
  const scripts = [smuggled, pageBridgeScript()];
  return started.openWindow({ page: { partition: 'ui', scripts } });
}

async function show(path: string, window = windows[0]): Promise<ShellWindow> {
  await window.page.load(site.origin + path);
  return window;
}

const inPage = (window: ShellWindow, expression: string) =>
  window.page.evaluate(expression, { world: 'page' });

function answer({ requestId }: { readonly requestId: string }, body: unknown): void {
  bridge.runtime.receive({ type: 'orvan-api:dispatch-result', requestId, status: 200, headers: {}, body });
}

test('a page calls a runtime route and gets its progress and its result', async () => {
  const window = await show('/');
  route = (call) => {
    const { requestId } = call;
    bridge.runtime.receive({ type: 'orvan-api:progress', requestId, progress: { text: 'Half' } });
    answer(call, { method: call.method, url: call.url, bytes: call.body });
  };
  const told = await inPage(
    window,
    `(async () => {
      const progress = [];
      const body = new Uint8Array([1, 2, 255]);
      const answer = await __orvanApiBridge.call('/api/x?y=1', { method: 'post', body }, (value) => progress.push(value));
      return { progress, answer };
    })()`,
  );
  expect(told).toEqual({
    progress: [{ text: 'Half' }],
    answer: {
      status: 200,
      headers: {},
      body: { method: 'POST', url: '/api/x?y=1', bytes: new Uint8Array([1, 2, 255]) },
    },
  });
});

test('a page knows a setting before its first script is done', async () => {
  const window = await show('/early');
  expect(await inPage(window, 'theme')).toBe('dark');
});

test('nobody but the page itself, at the UI’s own address, is heard', async () => {
  const window = await show('/framed');
  const handshake = `connection.request('${BRIDGE_CALL_CHANNEL}', { id: '1', version: 1, kind: 'handshake' })`;
  const refused = { ok: false, error: 'unauthorized_ipc_sender' };
  const inner = await vi.waitFor(() => {
    const frame = window.page.frames.find(({ url }) => url.endsWith('/inner'));
    if (!frame) throw new Error('The frame is not there yet.');
    return frame;
  });
  expect(await inPage(window, handshake)).toMatchObject({ ok: true });
  expect(await inner.evaluate(handshake, { world: 'page' })).toEqual(refused);
  expect(await inner.evaluate('typeof orvanBrowser', { world: 'page' })).toBe('undefined');

  await window.page.load(`${site.otherOrigin}/`);
  expect(await inPage(window, handshake)).toEqual(refused);
  await expect(inPage(window, "__orvanApiBridge.call('/api/x')")).rejects.toThrow('is not compatible');
});

test('windows whose calls have the same id stay apart, and each cancels only its own', async () => {
  const [one, other] = await Promise.all([show('/'), show('/', windows[1])]);
  const calls: HostRequest<'orvan-api:dispatch'>[] = [];
  route = (call) => calls.push(call);
  const envelope = "{ id: 'same', version: 1, kind: 'call', namespace: 'api', method: 'GET /api/x' }";
  const replies = [one, other].map((window) =>
    inPage(window, `connection.request('${BRIDGE_CALL_CHANNEL}', ${envelope})`),
  );
  await vi.waitFor(() => expect(calls).toHaveLength(2));
  await inPage(other, "__orvanApiBridge.cancel('same')");
  expect(cancelled.mock.calls).toEqual([[`bridge:${other.page.id}:same`]]);
  for (const call of calls) answer(call, call.requestId);
  expect(await Promise.all(replies)).toMatchObject(
    [one, other].map(({ page }) => ({ result: { body: `bridge:${page.id}:same` } })),
  );
});
