import { beforeEach, describe, expect, it, vi } from 'vitest';
import { BRIDGE_CALL_CHANNEL, BRIDGE_EVENT_CHANNEL, eventMessage } from '#shared/bridge/protocol.ts';
import { type BridgeStage, setBridgeStage, UI } from './testing/bridge-stage.ts';
import type { FakePage } from './testing/fake-pages.ts';

let stage: BridgeStage;

beforeEach(() => {
  stage = setBridgeStage();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

const ask = (page: Pick<FakePage, 'request'>, envelope: object) =>
  page.request(BRIDGE_CALL_CHANNEL, { id: '1', version: 1, kind: 'call', ...envelope });
const callHost = (page: Pick<FakePage, 'request'>, method: string, ...args: unknown[]) =>
  ask(page, { namespace: 'orvanBrowser', method, args });
const callRoute = (page: Pick<FakePage, 'request'>, method: string, body?: unknown, id = '1') =>
  ask(page, { id, namespace: 'api', method, args: [{ headers: { accept: 'x' }, body }] });
const answer = (requestId: string, body: unknown) =>
  stage.runtime.receive({ type: 'orvan-api:dispatch-result', requestId, status: 200, headers: {}, body });
const refused = { ok: false, error: 'unauthorized_ipc_sender' };

describe('who may ask', () => {
  it('serves the application’s own pages', async () => {
    for (const page of ['shellWindow', 'taskWindow', 'voiceOverlay', 'internalDocument'] as const) {
      expect(await ask(stage[page], { kind: 'handshake' })).toMatchObject({ ok: true });
    }
  });

  it('refuses websites, frames inside its pages, pages that left the UI and windows that have closed', async () => {
    expect(await ask(stage.websiteTab, { kind: 'handshake' })).toEqual(refused);
    expect(await ask(stage.shellWindow.subFrame, { kind: 'handshake' })).toEqual(refused);
    stage.websiteTab.navigate('http://127.0.0.1:5183/');
    expect(await ask(stage.websiteTab, { kind: 'handshake' })).toEqual(refused);
    stage.shellWindow.navigate('http://127.0.0.1:5184/');
    expect(await ask(stage.shellWindow, { kind: 'handshake' })).toEqual(refused);
    expect(console.warn).toHaveBeenCalledWith(
      JSON.stringify({
        level: 'warn',
        event: 'ipc_rejected',
        channel: BRIDGE_CALL_CHANNEL,
        reason: 'unauthorized_sender',
      }),
    );
    stage.shellWindow.navigate('http://127.0.0.1:5183/again');
    expect(await ask(stage.shellWindow, { kind: 'handshake' })).toMatchObject({ ok: true });
    stage.shellWindow.close();
    expect(await ask(stage.shellWindow, { kind: 'handshake' })).toEqual(refused);
  });

  it.each([
    ['serves its pages once they have their server back', UI, { ok: true }, 1],
    ['refuses them when they have to move to another one', 'http://127.0.0.1:5184/', refused, 0],
  ])('%s', async (_, url, expected, pushes) => {
    const { shellWindow, events } = stage;
    const isServedAt = stage.loseFrontend();
    const asked = ask(shellWindow, { kind: 'handshake' });
    events.pushToWindow(shellWindow.window, 'orvan-browser:new-tab');
    events.pushToAll('orvan-theme:changed');
    expect(shellWindow.told).toEqual([]);
    isServedAt(url);
    expect(await asked).toMatchObject(expected);
    expect(shellWindow.told).toHaveLength(2 * pushes);
  });
});

describe('a request', () => {
  it('is one envelope the host understands', async () => {
    const { shellWindow } = stage;
    expect(await shellWindow.request(BRIDGE_CALL_CHANNEL)).toEqual({
      ok: false,
      error: 'invalid_ipc_payload',
    });
    expect(await ask(shellWindow, { kind: 'event', id: 'e' })).toMatchObject({
      id: 'e',
      code: 'invalid_bridge_payload',
    });
    expect(await shellWindow.request(BRIDGE_CALL_CHANNEL, 'hello')).toMatchObject({ id: 'unknown' });
    expect(await ask(shellWindow, { kind: 'handshake', version: 2 })).toMatchObject({
      code: 'unsupported_version',
    });
  });

  it('of a handshake lists what the page may use', async () => {
    const capabilities = async (page: FakePage) => {
      const reply = (await ask(page, { kind: 'handshake' })) as { result: { methods: string[] } };
      return reply.result.methods;
    };
    const window = await capabilities(stage.shellWindow);
    expect([window[0], window[1], window.at(-1)]).toEqual([
      'api.call',
      'orvanBrowser.closeWindow',
      'orvanBrowser.on:notice',
    ]);
    const internal = await capabilities(stage.internalDocument);
    expect(internal).toContain('orvanBrowser.internalAction');
    expect(internal).not.toContain('orvanBrowser.closeWindow');
  });
});

describe('a host method', () => {
  it('works for the caller’s window, whichever was current', async () => {
    stage.mainIpc.handle('orvan-window:close', (caller) => caller.view?.id);
    expect(await callHost(stage.otherWindow, 'closeWindow')).toMatchObject({
      result: stage.otherWindow.view.id,
    });
    // A task window never becomes current, and the call before has not changed which one is.
    expect(await callHost(stage.taskWindow, 'closeWindow')).toMatchObject({
      result: stage.shellWindow.view.id,
    });
  });

  it('that is bound to a document gets the caller itself', async () => {
    stage.mainIpc.handleForCaller('orvan-task:claim', (caller, ...args) => [caller.view.id, ...args]);
    expect(await callHost(stage.taskWindow, 'claimTaskSession', 'task', {})).toMatchObject({
      result: [stage.taskWindow.view.id, 'task', {}],
    });
  });

  it('that fails gives its message', async () => {
    stage.mainIpc.handle('orvan-browser:zoom', async () => {
      throw new Error('The browser page is no longer available.');
    });
    expect(await callHost(stage.shellWindow, 'zoom')).toEqual({
      id: '1',
      ok: false,
      code: 'bridge_internal_error',
      error: 'The browser page is no longer available.',
    });
  });

  it('is refused when it does not exist or is not for internal documents', async () => {
    stage.mainIpc.handle('orvan-window:close', () => 'closed');
    stage.mainIpc.handle('orvan-app:info', () => 'info');
    const unsupported = { code: 'unsupported_method', error: 'unsupported_method' };
    expect(await callHost(stage.shellWindow, 'toString')).toMatchObject(unsupported);
    expect(await callHost(stage.shellWindow, 'openWorkflow')).toMatchObject(unsupported);
    expect(await callHost(stage.internalDocument, 'closeWindow')).toMatchObject(unsupported);
    expect(await callHost(stage.internalDocument, 'getAppInfo')).toMatchObject({ result: 'info' });
  });
});

describe('a setting', () => {
  it('is answered while the page waits, also when reading it fails', () => {
    const broken = vi.spyOn(console, 'error').mockImplementation(() => {});
    stage.settingIpc.answer('getUiPreference', (key) => `value of ${key}`, null);
    stage.settingIpc.answer(
      'setUiPreference',
      () => {
        throw new Error('The disk is full.');
      },
      false,
    );
    expect(stage.shellWindow.ask('orvan-ui-preferences:get', 'theme')).toBe('value of theme');
    expect(stage.shellWindow.ask('orvan-ui-preferences:set', 'theme', 'dark')).toBe(false);
    expect(broken).toHaveBeenCalled();
    expect(stage.websiteTab.ask('orvan-ui-preferences:get', 'theme')).toBe(null);
    expect(stage.shellWindow.ask('orvan-ui-preferences:get', new Date())).toBe(null);
  });

  it('can be read as a bridge method too, except the theme by an internal document', async () => {
    stage.settingIpc.answer('getTheme', () => 'dark', null);
    expect(await callHost(stage.shellWindow, 'getTheme')).toMatchObject({ result: 'dark' });
    expect(await callHost(stage.internalDocument, 'getTheme')).toMatchObject({ ok: false });
    expect(stage.internalDocument.ask('orvan-theme:get')).toBe('dark');
  });
});

describe('a call of a runtime route', () => {
  it('goes to the runtime and comes back with progress before the answer', async () => {
    const bytes = new Uint8Array([1, 2, 3]);
    const reply = callRoute(stage.shellWindow, 'POST /api/voice/transcribe?now=1', { audio: bytes });
    const requestId = `bridge:${stage.shellWindow.view.id}:1`;
    expect(stage.sentToRuntime).toEqual([
      {
        type: 'orvan-api:dispatch',
        requestId,
        method: 'POST',
        url: '/api/voice/transcribe?now=1',
        headers: { accept: 'x' },
        body: { audio: bytes },
      },
    ]);
    stage.runtime.receive({ type: 'orvan-api:progress', requestId, progress: { text: 'Hel' } });
    answer(requestId, { text: 'Hello' });
    expect(await reply).toEqual({
      id: '1',
      ok: true,
      result: { status: 200, headers: {}, body: { text: 'Hello' } },
    });
    stage.runtime.receive({ type: 'orvan-api:progress', requestId, progress: 'late' });
    const progress = { id: '1', progress: { text: 'Hel' } };
    expect(stage.shellWindow.told).toEqual([[BRIDGE_EVENT_CHANNEL, eventMessage('apiProgress', progress)]]);
  });

  it('stays apart from one of another window with the same id', async () => {
    const one = callRoute(stage.shellWindow, 'GET /api/agents');
    const other = callRoute(stage.otherWindow, 'GET /api/agents');
    answer(`bridge:${stage.otherWindow.view.id}:1`, 'for the other');
    answer(`bridge:${stage.shellWindow.view.id}:1`, 'for the one');
    expect(await one).toMatchObject({ result: { body: 'for the one' } });
    expect(await other).toMatchObject({ result: { body: 'for the other' } });
  });

  it('can be cancelled by its page, which still gets the answer', async () => {
    const reply = callRoute(stage.shellWindow, 'GET /api/agents');
    const requestId = `bridge:${stage.shellWindow.view.id}:1`;
    stage.sentToRuntime.length = 0;
    expect(await ask(stage.otherWindow, { kind: 'cancel' })).toEqual({ id: '1', ok: true, result: null });
    expect(stage.sentToRuntime).toEqual([]);
    await ask(stage.shellWindow, { kind: 'cancel' });
    expect(stage.sentToRuntime).toEqual([{ type: 'orvan-api:cancel', requestId }]);
    answer(requestId, 'stopped');
    expect(await reply).toMatchObject({ result: { body: 'stopped' } });
    await ask(stage.shellWindow, { kind: 'cancel' });
    expect(stage.sentToRuntime).toHaveLength(1);
  });

  it('is cancelled when its window closes, and no other one is', () => {
    void callRoute(stage.shellWindow, 'GET /api/a', undefined, 'a');
    void callRoute(stage.shellWindow, 'GET /api/b', undefined, 'b');
    void callRoute(stage.otherWindow, 'GET /api/c', undefined, 'c');
    void callRoute(stage.voiceOverlay, 'GET /api/d', undefined, 'd');
    stage.sentToRuntime.length = 0;
    stage.voiceOverlay.close();
    stage.shellWindow.close();
    const { id } = stage.shellWindow.view;
    expect(stage.sentToRuntime).toEqual([
      { type: 'orvan-api:cancel', requestId: `bridge:${id}:a` },
      { type: 'orvan-api:cancel', requestId: `bridge:${id}:b` },
    ]);
  });

  it('waits for the runtime that follows one that died, unless it may have done something already', async () => {
    const reading = callRoute(stage.shellWindow, 'GET /api/agents', undefined, 'reading');
    const doing = callRoute(stage.shellWindow, 'POST /api/agent-turn', undefined, 'doing');
    const isBack = stage.loseRuntime();
    expect(await doing).toMatchObject({ error: expect.stringContaining('restarted before') });
    void callRoute(stage.shellWindow, 'POST /api/feedback', undefined, 'next');
    const unwanted = callRoute(stage.shellWindow, 'POST /api/feedback', undefined, 'unwanted');
    await ask(stage.shellWindow, { kind: 'cancel', id: 'unwanted' });
    expect(await unwanted).toMatchObject({ ok: false });
    stage.sentToRuntime.length = 0;
    await isBack();
    expect(stage.sentToRuntime.map((message) => 'url' in message && message.url).sort()).toEqual([
      '/api/agents',
      '/api/feedback',
    ]);
    answer(`bridge:${stage.shellWindow.view.id}:reading`, 'read');
    expect(await reading).toMatchObject({ result: { body: 'read' } });
  });

  it('fails when the runtime is gone, and when it goes', async () => {
    const pending = callRoute(stage.shellWindow, 'GET /api/agents');
    stage.runtime.runtimeExited();
    expect(await pending).toMatchObject({
      code: 'bridge_internal_error',
      error: 'The local runtime restarted before this request finished.',
    });
    stage.stopRuntime();
    expect(await callRoute(stage.shellWindow, 'GET /api/agents')).toMatchObject({
      error: 'The local runtime is not available.',
    });
  });
});

describe('an event', () => {
  it('reaches the window’s page and every internal document, but no page that left the UI', () => {
    const push = () => stage.events.pushToWindow(stage.shellWindow.window, 'orvan-task:open', 'task-1');
    push();
    const message = [BRIDGE_EVENT_CHANNEL, eventMessage('openTask', 'task-1')];
    expect(stage.shellWindow.told).toEqual([message]);
    expect(stage.internalDocument.told).toEqual([message]);
    expect(stage.otherWindow.told).toEqual([]);
    stage.shellWindow.navigate('https://example.com/');
    push();
    expect(stage.shellWindow.told).toHaveLength(1);
  });

  it('for everybody reaches each page that shows the UI once', () => {
    stage.otherWindow.navigate('https://example.com/');
    stage.events.pushToAll('orvan-theme:changed', 'dark');
    const { shellWindow, taskWindow, voiceOverlay, internalDocument, otherWindow, websiteTab } = stage;
    const pages = [shellWindow, taskWindow, voiceOverlay, internalDocument, otherWindow, websiteTab];
    expect(pages.map((page) => page.told.length)).toEqual([1, 1, 1, 1, 0, 0]);
  });
});
