import { expect, test, vi } from 'vitest';

import type { VaultAnswer } from '#shared/passwords/vault.ts';
import type { NavigationStart, PageView, Sender, ShellWindow } from '#shell/types/index.ts';
import type { IpcHandler, SenderPolicy } from '../../bridge/authorized-ipc.ts';
import { createPasswordVaultPage } from './vault-page.ts';

const URL = 'http://127.0.0.1:1/password-manager.html';

/** The page in a tab, with services that tell whether they may still act when the test lets them end. */
function open() {
  const listeners = new Map<string, (event?: unknown) => void>();
  const page = {
    state: { closed: false, url: URL },
    mainFrame: {},
    on: (name: string, listener: () => void) => listeners.set(name, listener),
    focus: vi.fn(async () => {}),
  } as unknown as PageView;
  const window = { state: { focused: true } } as ShellWindow;
  const world = { window: window as ShellWindow | undefined, end: Promise.resolve() };
  const openVault = vi.fn((_profile: string, current: () => boolean) => async (): Promise<VaultAnswer> => {
    await world.end;
    return current() ? { ok: true } : { ok: false };
  });
  let ask: (sender: Sender, ...args: unknown[]) => Promise<unknown> = async () => {};
  const [openPreferences, wantStorage] = [vi.fn(), vi.fn()];
  const vault = createPasswordVaultPage({
    ipc: {
      handle(_channel: string, policy: SenderPolicy, handler: IpcHandler) {
        ask = async (sender, ...args) => (policy(sender) ? handler(sender, ...args) : 'denied');
      },
    } as never,
    openVault,
    wantStorage,
    pageUrl: () => URL,
    hostWindow: () => world.window,
    openPreferences,
  });
  vault.attach(page, 'ada');
  const sender = { view: page, frame: page.mainFrame, url: URL } as Sender;
  return {
    vault,
    page,
    window,
    world,
    openVault,
    openPreferences,
    wantStorage,
    sender,
    call: (action: string, input = {}, from = sender) => ask(from, action, input),
    navigate: (url: string) =>
      listeners.get('navigation-started')?.({ url, mainFrame: true, inPage: false } as NavigationStart),
  };
}

test('only the page itself is answered, and only while its profile is there', async () => {
  const { call, sender, vault } = open();
  expect(await call('list')).toEqual({ ok: true });
  expect(await call('list', {}, { ...sender, frame: {} as Sender['frame'] })).toBe('denied');
  expect(await call('list', {}, { ...sender, url: 'https://a.test/' })).toBe('denied');
  expect(await call('list', {}, { ...sender, view: { ...sender.view } })).toBe('denied');
  vault.close();
  expect(await call('list')).toBe('denied');
});

test('whoever did not unlock the storage is asked again when they try again', async () => {
  const { call, wantStorage } = open();
  await call('settings');
  expect(wantStorage).not.toHaveBeenCalled();
  await call('list');
  await call('list');
  expect(wantStorage).toHaveBeenCalledTimes(2);
});

test('secrets are for a page that the person has before them', async () => {
  const { call, world, page } = open();
  expect(await call('reveal')).toEqual({ ok: true });
  expect(page.focus).toHaveBeenCalledOnce();
  world.window = undefined;
  expect(await call('reveal')).toEqual({ ok: false });
  expect(await call('list')).toEqual({ ok: true });
});

test.each<[string, (opened: ReturnType<typeof open>) => unknown]>([
  ['locks', ({ call }) => call('lock')],
  ['loads again', ({ navigate }) => navigate(URL)],
  ['leaves', ({ navigate }) => navigate('https://a.test/')],
  [
    'moves to another window',
    ({ world }) => {
      world.window = { state: {} } as ShellWindow;
    },
  ],
])('what the person was asked about ends when the page %s', async (_, leave) => {
  const opened = open();
  const { promise, resolve } = Promise.withResolvers<void>();
  opened.world.end = promise;
  const answer = opened.call('delete');
  await leave(opened);
  resolve();
  expect(await answer).toEqual({ ok: false });
});

test('an unlocked page keeps its service until it is locked', async () => {
  const { call, openVault } = open();
  await call('reveal');
  await call('reveal');
  const before = openVault.mock.calls.length;
  await call('lock');
  await call('reveal');
  expect(openVault).toHaveBeenCalledTimes(before + 1);
});

test('leads to the pages of Preferences and nowhere else', async () => {
  const { call, openPreferences, window } = open();
  expect(await call('preferences', { route: 'appearance' })).toEqual({ ok: true });
  expect(await call('preferences', { route: 'passwords' })).toEqual({ ok: false });
  expect(openPreferences.mock.calls).toEqual([[window, 'appearance']]);
});
