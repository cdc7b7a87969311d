import { beforeEach, describe, expect, it, vi } from 'vitest';
import type { HostEventChannel } from '#shared/bridge/host-events.ts';
import { BRIDGE_ORVAN_BROWSER_METHOD_CHANNELS, type HostMethod } from '#shared/bridge/host-methods.ts';
import { BRIDGE_CALL_CHANNEL } from '#shared/bridge/protocol.ts';
import { type BridgeStage, setBridgeStage } from '../testing/bridge-stage.ts';
import type { FakePage } from '../testing/fake-pages.ts';
import type { RouteInit } from './bridge-calls.in-page.ts';
import { pageBridgeScript } from './page-bridge.ts';

type Operation = (...args: unknown[]) => Promise<unknown>;

interface PageObjects {
  readonly orvanBrowser: Readonly<Record<string, Operation>>;
  readonly OrvanStartup: Readonly<Record<string, Operation>>;
  readonly __orvanApiBridge: {
    call(
      resource: string,
      init?: RouteInit,
      onProgress?: (progress: unknown) => void,
    ): Promise<{ status: number; body: unknown }>;
  };
}

let stage: BridgeStage;

beforeEach(() => {
  stage = setBridgeStage();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

/** Runs the script as the shell does, with globals that belong to this page alone. */
function load(page: FakePage, isAnswered = (_channel: string) => true): PageObjects {
  const globals = {};
  const { source } = pageBridgeScript({ platform: 'linux', isAnswered });
  const install = new Function('globalThis', `return ${source}`)(globals);
  install({ mainFrame: true, ...page });
  return globals as PageObjects;
}

function requestsOf(page: FakePage): unknown[] {
  const request = vi.spyOn(page, 'request');
  return request.mock.calls as unknown[];
}

describe('the host’s methods', () => {
  it('are all there, with an event for each push', () => {
    const { orvanBrowser } = load(stage.shellWindow);
    expect(Object.keys(orvanBrowser)).toEqual(
      expect.arrayContaining(Object.keys(BRIDGE_ORVAN_BROWSER_METHOD_CHANNELS)),
    );
    expect(orvanBrowser.platform).toBe('linux');
    expect(orvanBrowser.onOpenTask).toBeTypeOf('function');
  });

  it('are left out when nobody answers them, so that pages offer nothing that would fail', () => {
    const { orvanBrowser } = load(stage.shellWindow, (channel) => channel.startsWith('orvan-clipboard:'));
    const methods = Object.keys(orvanBrowser).filter((name) => name !== 'platform' && !/^on[A-Z]/.test(name));
    expect(methods).toEqual(['writeClipboardText']);
  });

  it.each<[HostMethod, given: unknown[], received: unknown[]]>([
    ['closeWindow', ['dropped'], []],
    ['open', [{ url: 'https://example.com/' }, 'dropped'], [{ url: 'https://example.com/' }]],
    ['closePage', [7], [7]],
    ['writeClipboardText', [0], ['']],
    ['setPageSpace', [7], ['7', '']],
    ['setWakeWordEnabled', ['yes'], [false]],
    ['setLaunchAtLogin', ['yes'], ['yes']],
    ['getHistory', [], [{}]],
    ['updateCookieControls', ['text'], [{}]],
    ['detachTask', ['task'], ['task', {}, null]],
    [
      'publishTaskInteraction',
      ['t', { a: 1 }, { draftEpoch: 2.5, expectedEpoch: 3, x: 1 }],
      ['t', { a: 1 }, { expectedEpoch: 3 }],
    ],
    ['getSitePrivacy', ['https://a.example'], ['https://a.example', 'summary']],
    ['removeHistory', ['https://a.example'], [[]]],
    ['focusShell', [null], []],
    ['focusShell', [{}], [{}]],
    ['importChromePasswords', ['Default', 'settings'], ['Default', 'preferences', 'chrome']],
    ['importChromePasswords', ['Default', 'onboarding', null], ['Default', 'onboarding', 'null']],
    ['allowCookiesForSite', ['a.example', 0], ['a.example', true]],
    ['saveGeneratedImage', [[1, 2], 'cat.png'], [{ bytes: new Uint8Array(), filename: 'cat.png' }]],
    [
      'saveSocialImage',
      ['data:image/png;base64,AAH/', 'post.png'],
      [{ bytes: new Uint8Array([0, 1, 255]), filename: 'post.png' }],
    ],
    ['saveSocialImage', ['data:image/gif;base64,AAH/'], [{ bytes: new Uint8Array(), filename: '' }]],
    ['respondNotificationPermission', [5], [{ requestId: 5, decision: 'default' }]],
    // All of them texts, so that types don't tell one from the other.
    ['deleteWebsitePassword', ['site', 'Ada'], [{ origin: 'site', username: 'Ada' }]],
    ['offerTypedSignIn', ['site', 'Ada', 'x'], [{ origin: 'site', username: 'Ada', password: 'x' }]],
    ['setBrowserSitePermission', ['site', 'a', 'b'], [{ origin: 'site', permission: 'a', decision: 'b' }]],
  ])('%s tidies %j', async (method, given, received) => {
    stage.mainIpc.handle(BRIDGE_ORVAN_BROWSER_METHOD_CHANNELS[method], (_caller, ...args) => args);
    expect(await load(stage.shellWindow).orvanBrowser[method]?.(...given)).toEqual(received);
  });

  it('fail with the host’s message', async () => {
    stage.mainIpc.handle('orvan-browser:recently-closed-reopen', () => null);
    const { orvanBrowser } = load(stage.shellWindow);
    await expect(orvanBrowser.reopenRecentlyClosed?.()).rejects.toThrow('invalid_bridge_payload');
  });

  it('that block the page answer with a plain value', () => {
    for (const method of ['setUiPreference', 'setDiagnosticsEnabled'] as const)
      stage.settingIpc.answer(method, (...args) => args, null);
    const { orvanBrowser } = load(stage.shellWindow);
    expect(orvanBrowser.setUiPreference?.('theme', 'dark')).toEqual(['theme', 'dark']);
    expect(orvanBrowser.setDiagnosticsEnabled?.(1)).toEqual([false]);
  });

  it('bring all preferences to a page that reads more than one in one go, and never old ones', async () => {
    const values = new Map<unknown, unknown>([['themeMode', 'dark']]);
    const { settingIpc, shellWindow } = stage;
    settingIpc.answer('getUiPreference', (key) => values.get(key) as string, null);
    settingIpc.answer('getUiPreferences', () => Object.fromEntries(values), null);
    settingIpc.answer('setUiPreference', (key, value) => values.set(key, value).has(key), false);
    const questions = vi.spyOn(shellWindow, 'ask');
    const { orvanBrowser } = load(shellWindow);
    const read = () =>
      ['themeMode', 'sidebarWidth', 'toString'].map((key) => orvanBrowser.getUiPreference?.(key));

    expect([...read(), ...read()]).toEqual(['dark', null, null, 'dark', null, null]);
    expect(questions).toHaveBeenCalledTimes(2);
    orvanBrowser.setUiPreference?.('sidebarWidth', '300');
    expect(read()).toEqual(['dark', '300', null]);
    await Promise.resolve();
    values.set('themeMode', 'light');
    expect(read()).toEqual(['light', '300', null]);
  });
});

describe('the handshake', () => {
  it('is shared by the calls of a page and takes the first id', async () => {
    const requests = requestsOf(stage.shellWindow);
    stage.mainIpc.handle('orvan-app:info', () => 'info');
    const { orvanBrowser } = load(stage.shellWindow);
    await Promise.all([orvanBrowser.getAppInfo?.(), orvanBrowser.getAppInfo?.()]);
    expect(requests).toMatchObject([
      [BRIDGE_CALL_CHANNEL, { kind: 'handshake', id: expect.stringMatching(/^[0-9a-z]+-1$/) }],
      [BRIDGE_CALL_CHANNEL, { kind: 'call', id: expect.stringMatching(/-2$/) }],
      [BRIDGE_CALL_CHANNEL, { kind: 'call', id: expect.stringMatching(/-3$/) }],
    ]);
  });

  it('that was refused is not tried again', async () => {
    const requests = requestsOf(stage.websiteTab);
    const { orvanBrowser, __orvanApiBridge } = load(stage.websiteTab);
    const incompatible = 'This frontend is not compatible with the installed Orvanta desktop app.';
    await expect(orvanBrowser.getAppInfo?.()).rejects.toThrow(incompatible);
    await expect(__orvanApiBridge.call('/api/agents')).rejects.toThrow(incompatible);
    expect(requests).toHaveLength(1);
  });

  it('keeps an internal document from asking for what it may not have', async () => {
    const requests = requestsOf(stage.internalDocument);
    await expect(load(stage.internalDocument).orvanBrowser.closeWindow?.()).rejects.toThrow(
      'The installed Orvanta desktop app does not support orvanBrowser.closeWindow.',
    );
    expect(requests).toHaveLength(1);
  });
});

describe('a runtime route', () => {
  const dispatched = () =>
    vi.waitFor(() => {
      const [message] = stage.sentToRuntime;
      if (message?.type !== 'orvan-api:dispatch') throw new Error('Nothing was sent yet.');
      return message;
    });
  const answer = (requestId: string, body: unknown) =>
    stage.runtime.receive({ type: 'orvan-api:dispatch-result', requestId, status: 200, headers: {}, body });

  it('is called as it would be fetched, and reports its progress', async () => {
    const heard: unknown[] = [];
    const call = load(stage.shellWindow).__orvanApiBridge.call(
      '/api/agents?all=1',
      {
        method: 'post',
        headers: [
          ['Accept', 'a'],
          ['ACCEPT', 'b'],
        ],
        body: '{"name":"Ada"}',
      },
      (progress) => heard.push(progress),
    );
    const { requestId, ...message } = await dispatched();
    expect(message).toMatchObject({
      method: 'POST',
      url: '/api/agents?all=1',
      headers: { accept: 'b' },
      body: { name: 'Ada' },
    });
    stage.runtime.receive({ type: 'orvan-api:progress', requestId, progress: 'half' });
    answer(requestId, 'done');
    expect(await call).toEqual({ status: 200, headers: {}, body: 'done' });
    expect(heard).toEqual(['half']);
  });

  it.each([
    ['a text that is no JSON', 'hello', 'hello'],
    ['an empty text', '', undefined],
    ['bytes inside a record', { file: new Uint8Array([1]) }, { file: new Uint8Array([1]) }],
    ['a number', 5, undefined],
  ])('gets %s as its body', async (_name, body, received) => {
    void load(stage.shellWindow).__orvanApiBridge.call('/api/x', { body });
    expect((await dispatched()).body).toEqual(received);
  });

  it('gets a recording out of form data', async () => {
    const form = new FormData();
    form.set('audio', new Blob([new Uint8Array([1, 2])], { type: 'audio/ogg' }));
    form.set('seconds', '2.5');
    void load(stage.shellWindow).__orvanApiBridge.call('/api/voice/transcribe', { body: form });
    expect((await dispatched()).body).toEqual({
      audio: new Uint8Array([1, 2]),
      seconds: 2.5,
      meetingId: '',
      mimeType: 'audio/ogg',
    });
  });

  it('is told when the page has lost interest, and still answers', async () => {
    const interest = new AbortController();
    const { __orvanApiBridge } = load(stage.shellWindow);
    const call = __orvanApiBridge.call('/api/x', { signal: interest.signal });
    const { requestId } = await dispatched();
    interest.abort();
    expect(stage.sentToRuntime[1]).toEqual({ type: 'orvan-api:cancel', requestId });
    answer(requestId, 'stopped');
    expect(await call).toMatchObject({ body: 'stopped' });
  });

  it('that cannot be reached answers with a status of 0', async () => {
    stage.stopRuntime();
    expect(await load(stage.shellWindow).__orvanApiBridge.call('/api/x')).toEqual({
      status: 0,
      headers: {},
      body: { ok: false, error: 'The local runtime is not available.' },
    });
  });
});

describe('an event', () => {
  const push = (channel: HostEventChannel, payload?: unknown) =>
    stage.events.pushToWindow(stage.shellWindow.window, channel, payload);

  it('reaches every listener until it unsubscribes', () => {
    const { orvanBrowser } = load(stage.shellWindow);
    const [one, other] = [vi.fn(), vi.fn()];
    push('orvan-task:open', 'nobody hears this');
    const off = orvanBrowser.onOpenTask?.(one) as unknown as () => void;
    orvanBrowser.onOpenTask?.(other);
    push('orvan-task:open', 'task-1');
    off();
    push('orvan-task:open', 'task-2');
    expect(one.mock.calls).toEqual([['task-1']]);
    expect(other.mock.calls).toEqual([['task-1'], ['task-2']]);
  });

  it.each<[string, HostEventChannel, pushed: unknown[], heard: unknown[][]]>([
    [
      'onOpenExternalUrl',
      'orvan-browser:external-url',
      ['ftp://a', 'FILE:///a.pdf', 'https://b'],
      [['FILE:///a.pdf'], ['https://b']],
    ],
    ['onOpenHome', 'orvan-browser:open-home', [1, 2, 3], [[]]],
    [
      'onOpenWorkflowDeepLink',
      'orvan-workflow:deep-link',
      [{ slug: 'a--b' }, { slug: 'a-b', x: 1 }],
      [[{ slug: 'a-b' }]],
    ],
    [
      'onOpenAgentDeepLink',
      'orvan-agent:deep-link',
      [{ id: 'other.x' }, { id: 'community.x_1' }],
      [[{ id: 'community.x_1' }]],
    ],
    [
      'onOpenReferralDeepLink',
      'orvan-referral:deep-link',
      [{ code: 'short' }, { code: 'abcDEF_123-9' }],
      [[{ code: 'abcDEF_123-9' }]],
    ],
    ['onNotificationPermissionRequest', 'orvan-browser:notification-permission-request', [1, 2], [[1], [2]]],
    [
      'onThemeChanged',
      'orvan-theme:changed',
      [{ mode: 'dark', resolved: 'dark' }, { mode: 'system', resolved: 'light' }, { mode: 'blue' }],
      [[{ mode: 'system', resolved: 'light' }]],
    ],
  ])(
    'that nobody waits for yet is kept for the first listener: %s',
    (subscription, channel, pushed, heard) => {
      const { orvanBrowser } = load(stage.shellWindow);
      const [first, second] = [vi.fn(), vi.fn()];
      for (const payload of pushed) push(channel, payload);
      orvanBrowser[subscription]?.(first);
      orvanBrowser[subscription]?.(second);
      expect(first.mock.calls).toEqual(heard);
      expect(second).not.toHaveBeenCalled();
    },
  );

  it('without a meaning of its own comes without an argument', () => {
    const listener = vi.fn();
    load(stage.shellWindow).orvanBrowser.onNewTab?.(listener);
    push('orvan-browser:new-tab', 'payload');
    expect(listener.mock.calls).toEqual([[]]);
  });
});
