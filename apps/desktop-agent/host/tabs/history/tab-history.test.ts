import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';

import type { MainIpc } from '../../bridge/main-ipc.ts';
import type { ProfileFolder } from '../../profile/local-profile.ts';
import type { Tab } from '../tab.ts';
import { createTabHistory } from './tab-history.ts';

const NO_OTHERS = () => {};

test('a tab that gets its page back makes no new visit, and the next page is one', async () => {
  const history = createTabHistory(NO_OTHERS);
  history.profileMember.enter?.({ data: await mkdtemp(join(tmpdir(), 'history-')) } as ProfileFolder);
  const [article, next] = ['https://news.test/article', 'https://news.test/next'];
  const view = { state: { title: '', history: { entries: [] } } };
  const tab = { view, userVisible: true, returningTo: article } as unknown as Tab;
  history.listener.visited?.(tab, { url: article, httpStatus: 200 });
  history.listener.navigationBegun?.(tab, { url: next, signIn: false });
  history.listener.visited?.(tab, { url: next, httpStatus: 200 });
  await history.store?.flush();
  expect((await history.store?.list())?.map(({ url }) => url)).toEqual([next]);
});

test('a deleted page stays deleted when its tab comes back and is sent on', async () => {
  const history = createTabHistory(NO_OTHERS);
  history.profileMember.enter?.({ data: await mkdtemp(join(tmpdir(), 'history-')) } as ProfileFolder);
  const [bank, signIn] = ['https://bank.test/', 'https://bank.test/signin'];
  const view = { state: { title: 'Sign in', history: { entries: [] } } };
  const tab = { view, userVisible: true, returningTo: bank, currentUrl: signIn } as unknown as Tab;
  history.listener.visited?.(tab, { url: signIn, httpStatus: 200 });
  history.listener.requestLoaded?.(tab, { url: bank, title: 'My bank accounts' });
  history.listener.visited?.(tab, { url: `${signIn}?step=1` });
  history.listener.visited?.(tab, { url: `${signIn}/expired`, httpStatus: 200 });
  await history.store?.flush();
  expect(await history.store?.list()).toEqual([]);
});

test('what is deleted goes, though its page has another address by now, and no further one brings it back', async () => {
  const forgotten: unknown[] = [];
  const history = createTabHistory((urls) => void forgotten.push(...(urls ?? [])));
  history.profileMember.enter?.({ data: await mkdtemp(join(tmpdir(), 'history-')) } as ProfileFolder);
  const methods = new Map<string, (...args: unknown[]) => Promise<unknown>>();
  const handle = methods.set.bind(methods);
  history.answerHistoryMethods({ handle } as unknown as MainIpc);
  const url = (path: string) => `https://map.test/${path}`;
  const state = { title: 'Map', history: { entries: [] as { url: string }[] } };
  const tab = { view: { state }, userVisible: true } as unknown as Tab;
  const go = (path: string, httpStatus?: number) => {
    state.history.entries = [{ url: url(path) }];
    history.listener.visited?.(tab, { url: url(path), ...(httpStatus && { httpStatus }) });
  };
  const remove = (path: string) => methods.get('orvan-browser:history-remove')?.({}, [url(path)]);
  const paths = async () => (await history.store?.list())?.map((entry) => entry.url.replace(url(''), ''));

  go('', 200);
  for (const path of ['@1', '@2', '@3', '@1', '@4']) go(path);
  await history.store?.flush();
  expect(await paths()).toEqual(['@4', '']);
  await remove('@2');
  expect(forgotten).toContain(url('@4'));
  go('@5');
  await history.store?.flush();
  expect(await paths()).toEqual(['']);

  history.listener.navigationBegun?.(tab, { url: url('berlin'), signIn: false });
  go('berlin', 200);
  await history.store?.flush();
  expect(await paths()).toEqual(['berlin', '']);
  await remove('berlin');
  go('@6');
  go('expired', 200);
  await history.store?.flush();
  expect(await paths()).toEqual(['']);
});

test('an address that led elsewhere is found by the title of where it led', async () => {
  const history = createTabHistory(NO_OTHERS);
  history.profileMember.enter?.({ data: await mkdtemp(join(tmpdir(), 'history-')) } as ProfileFolder);
  const view = { state: { title: 'Bread' } };
  const tab = { view, userVisible: true, currentUrl: 'https://shop.test/bread' } as unknown as Tab;
  history.listener.requestLoaded?.(tab, { url: 'https://shop.test/1', title: 'Browser' });
  await history.store?.flush();
  expect((await history.store?.list())?.map(({ title }) => title)).toEqual(['Bread']);
});

test('a document is called by its file, as its tab is', async () => {
  const history = createTabHistory(NO_OTHERS);
  history.profileMember.enter?.({ data: await mkdtemp(join(tmpdir(), 'history-')) } as ProfileFolder);
  const view = { state: { title: '', history: { entries: [] } } };
  const tab = { view, userVisible: true } as unknown as Tab;
  history.listener.visited?.(tab, { url: 'https://town.test/Year%202027.pdf', httpStatus: 200 });
  await history.store?.flush();
  expect((await history.store?.list())?.map(({ title }) => title)).toEqual(['Year 2027.pdf']);
});

test('a page that changes its own address is one visit, but what the person chose in it is kept', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const history = createTabHistory(NO_OTHERS);
  history.profileMember.enter?.({ data: await mkdtemp(join(tmpdir(), 'history-')) } as ProfileFolder);
  let entries: { url: string }[] = [];
  let press = () => {};
  const view = {
    on: (event: string, listener: () => void) => {
      if (event === 'pressed') press = listener;
    },
    get state() {
      return { title: '', history: { entries } };
    },
  };
  const tab = { view, userVisible: true } as unknown as Tab;
  history.listener.created?.(tab);
  const go = (path: string, how: 'load' | 'push' | 'replace') => {
    const url = `https://map.test/${path}`;
    entries = [...(how === 'replace' ? entries.slice(0, -1) : entries), { url }];
    history.listener.visited?.(tab, { url, ...(how === 'load' && { httpStatus: 200 }) });
  };

  go('', 'load');
  for (let at = 0; at < 50; at++) go(`@${at}`, 'replace');
  press();
  go('berlin', 'push');
  for (let at = 0; at < 50; at++) go(`slide-${at}`, 'push');
  vi.advanceTimersByTime(60_000);
  go('next-song', 'push');
  const visitedAt = new Date().toISOString();
  for (let at = 0; at < 3; at++) {
    vi.advanceTimersByTime(60_000);
    go(`next-song#${at}`, 'replace');
  }
  await history.store?.flush();
  const kept = (await history.store?.list()) ?? [];
  const paths = kept.map(({ url }) => url.replace('https://map.test/', ''));
  expect(paths).toEqual(['next-song#2', 'slide-49', 'berlin', '@49', '']);
  expect(kept[0]?.lastVisitedAt).toBe(visitedAt);

  await history.store?.clear();
  go('next-song#3', 'replace');
  await history.store?.flush();
  expect(await history.store?.list()).toEqual([]);
});

test('a page that only sends the tab on is no visit, but is found again by who has asked for it', async () => {
  const history = createTabHistory(NO_OTHERS);
  history.profileMember.enter?.({ data: await mkdtemp(join(tmpdir(), 'history-')) } as ProfileFolder);
  let entries: { url: string }[] = [];
  const view = {
    get state() {
      return { title: '', history: { entries } };
    },
  };
  const tab = { view, userVisible: true, currentUrl: '' } as unknown as Tab;
  const arrive = (url: string, { replaces = false } = {}) => {
    entries = [...(replaces ? entries.slice(0, -1) : entries), { url }];
    Object.assign(tab, { currentUrl: url });
    history.listener.visited?.(tab, { url, httpStatus: 200 });
  };
  arrive('https://news.test/');
  arrive('https://short.test/1');
  arrive('https://news.test/article', { replaces: true });
  arrive('https://old.test/');
  history.listener.requestLoaded?.(tab, { url: 'https://old.test/', title: '' });
  arrive('https://new.test/', { replaces: true });
  await history.store?.flush();
  expect((await history.store?.list())?.map(({ url }) => url)).toEqual([
    'https://new.test/',
    'https://old.test/',
    'https://news.test/article',
    'https://news.test/',
  ]);
});

test('a known page keeps its title when its site asks to sign in first, or the next one comes before its title', async () => {
  const history = createTabHistory(NO_OTHERS);
  const profile = { data: await mkdtemp(join(tmpdir(), 'history-')) } as ProfileFolder;
  history.profileMember.enter?.(profile);
  const state = { title: '', history: { entries: [] as { url: string }[] } };
  let rename = (_: string) => {};
  const on = (event: string, listener: typeof rename) => {
    if (event === 'title') rename = listener;
  };
  const tab = { view: { on, state }, userVisible: true, currentUrl: '' } as unknown as Tab;
  history.listener.created?.(tab);
  const url = (path: string) => `https://team.test/${path}`;
  const go = (path: string, title: string, { replaces = false, inPage = false } = {}) => {
    const kept = replaces ? state.history.entries.slice(0, -1) : state.history.entries;
    state.history.entries = [...kept, { url: url(path) }];
    Object.assign(tab, { currentUrl: url(path) });
    if (!inPage) state.title = '';
    history.listener.visited?.(tab, { url: url(path), ...(!inPage && { httpStatus: 200 }) });
    if (!title) return;
    state.title = title;
    rename(title);
  };
  go('sales', 'Sales');
  go('costs', 'Costs');
  go('mail', 'Mail');
  await history.store?.flush();

  // As at the next start.
  history.profileMember.enter?.(profile);
  go('costs', 'Please wait');
  history.listener.requestLoaded?.(tab, { url: url('costs'), title: 'Browser' });
  go('sign-in', 'Sign in', { replaces: true });
  history.listener.requestLoaded?.(tab, { url: url('sales'), title: 'Browser' });
  go('mail', '', { inPage: true });
  go('sent', 'Sent', { inPage: true });
  await history.store?.flush();
  const titles = (await history.store?.list())?.map((entry) => [entry.url, entry.title]);
  expect(Object.fromEntries(titles ?? [])).toEqual({
    [url('sales')]: 'Sales',
    [url('costs')]: 'Costs',
    [url('mail')]: 'Mail',
    [url('sign-in')]: 'Sign in',
    [url('sent')]: 'Sent',
  });
});

test('a view keeps its title when the page takes the name of the next one before its address', async () => {
  const history = createTabHistory(NO_OTHERS);
  history.profileMember.enter?.({ data: await mkdtemp(join(tmpdir(), 'history-')) } as ProfileFolder);
  const listeners = new Map<string, (title: string) => void>();
  const state = { title: '', history: { entries: [] as { url: string }[] } };
  const view = { state, on: (event: string, listener: () => void) => void listeners.set(event, listener) };
  const tab = { view, userVisible: true, currentUrl: '' } as unknown as Tab;
  history.listener.created?.(tab);
  const rename = (title: string) => {
    state.title = title;
    listeners.get('title')?.(title);
  };
  const go = (url: string, httpStatus?: number) => {
    state.history.entries = [...state.history.entries, { url }];
    Object.assign(tab, { currentUrl: url });
    history.listener.visited?.(tab, { url, ...(httpStatus && { httpStatus }) });
  };
  go('https://shop.test/', 200);
  rename('Loading');
  rename('Shop');
  for (const name of ['Shoes', 'Hats']) {
    listeners.get('pressed')?.('');
    rename(name);
    go(`https://shop.test/${name}`);
  }
  await history.store?.flush();
  expect((await history.store?.list())?.map(({ title }) => title)).toEqual(['Hats', 'Shoes', 'Shop']);
});
