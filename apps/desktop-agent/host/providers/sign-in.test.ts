import { EventEmitter, once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { ShellWindow } from '#shell/types/index.ts';
import type { Tab } from '../tabs/contract.ts';
import { createOAuthInterceptor } from './oauth-callbacks.ts';
import { createProviderLogin } from './provider-login-window.ts';

it('a tab’s callbacks are completed by the host until one succeeds, and only the present runtime is asked', async () => {
  const runtime = createServer(({ url = '' }, reply) => {
    const [status, state = ''] = url.split('?')[1]?.split('-') ?? [];
    reply.writeHead(Number(status), { 'x-orvan-connection-state': state, location: '/' }).end();
  }).listen(0, '127.0.0.1');
  await once(runtime, 'listening');
  onTestFinished(() => runtime.close().closeAllConnections());
  const origin = `http://127.0.0.1:${(runtime.address() as AddressInfo).port}`;
  const path = '/api/connections/provider/callback';
  const told = new EventEmitter();
  const emitState = vi.fn((_, change) => change.oauthCallback && told.emit('outcome', change.oauthCallback));
  const finish = vi.fn();
  const intercept = createOAuthInterceptor({ emitState }, { token: () => 'sign-in', finish }, () => origin);
  const tab = {} as Tab;

  for (const other of [`https://example.com${path}`, `${origin}/api/status`])
    expect(intercept(tab, other)).toBe(false);
  const outcomes = [];
  const ofEarlierRuntime = `http://127.0.0.1:1${path}`;
  const answers = ['302-connected', '200-cancelled', '200-connected'].map((one) => `${origin}${path}?${one}`);
  for (const address of [ofEarlierRuntime, ...answers]) {
    expect(intercept(tab, address)).toBe(true);
    const [{ ok, reason }] = await once(told, 'outcome');
    outcomes.push(ok || reason);
  }
  expect(outcomes).toEqual(['expired', 'error', 'cancelled', true]);
  expect(finish).toHaveBeenCalledExactlyOnceWith(tab.view, 'sign-in');
  emitState.mockClear();
  expect(intercept(tab, `${origin}${path}?200-connected`)).toBe(true);
  expect(emitState).not.toHaveBeenCalled();
});

it('one sign-in window opens, only for the provider, and closes when the person is signed in', async () => {
  const state = { url: '' };
  const load = vi.fn(async (url: string) => Object.assign(state, { url, ok: true }));
  const page = Object.assign(new EventEmitter(), { state, load, answerWindowOpen() {} });
  const window = { page, state: {}, on() {}, show: vi.fn(), destroy: vi.fn() };
  const open = vi.fn(async () => window as unknown as ShellWindow);
  const { showProviderLoginWindow: show } = createProviderLogin({
    windows: { open },
    partition: () => 'persist:person',
    currentWindow: () => undefined,
    returnToApplication() {},
  });

  for (const url of ['http://accounts.google.com/', 'https://notgoogle.com/'])
    await expect(show({ url })).rejects.toThrow('The provider sign-in URL is invalid.');
  await show({ url: 'https://accounts.google.com/one' });
  page.emit('committed', { url: 'https://calendar.google.com/calendar/r', mainFrame: true });
  await show({ url: 'https://accounts.google.com/two' });
  expect([open, load, window.show, window.destroy].map(({ mock }) => mock.calls.length)).toEqual([
    1, 1, 2, 0,
  ]);
  page.emit('redirected', { url: 'https://calendar.google.com/calendar/u/0/r', mainFrame: true });
  await vi.waitFor(() => expect(window.destroy).toHaveBeenCalledOnce());
});
