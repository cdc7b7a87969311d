import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

import { sanitizeState } from './saved-session.ts';
import { createBrowserSessionStateStore } from './session-file.ts';

const UNCHANGED = { hide: (text: string) => text, show: <State>(state: State) => state };

function openStore(contents?: string) {
  const folder = mkdtempSync(join(tmpdir(), 'orvan-session-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, 'browser-session.json');
  if (contents !== undefined) writeFileSync(file, contents);
  const others = () => readdirSync(folder).filter((name) => !/\.json(\.copy)?$/.test(name));
  return {
    store: createBrowserSessionStateStore(file, UNCHANGED),
    file,
    others,
    text: (name: string) => readFileSync(join(folder, name), 'utf8'),
  };
}

const sessionAt = (name: string) => sanitizeState({ tabs: [{ url: `https://${name}.example/` }] });

test('only sound tabs are kept, and each space goes on naming its own', () => {
  const { tabs, lastActivePageBySpace } = sanitizeState({
    tabs: [
      { url: 'file:///notes.txt', active: true },
      {
        url: 'https://a.example/',
        tabId: 'a',
        minimized: true,
        active: true,
        title: ' A ',
        taskOwnerId: 't',
      },
      {
        url: 'https://me:pw@b.example/?Access_Token=x#id_token=y&handoff=secret',
        tabId: 'a',
        active: true,
        taskOwnerId: 't',
        title: 'B',
      },
      { url: ' about:blank ', tabId: 'bad\n id', deferred: true, active: true, savedAppId: 'stray' },
      { url: 'https://app.example/', minimized: true, savedAppLaunch: true, savedAppId: 'app' },
      { url: 'file:///notes.html', title: 'Notes' },
      { url: 'file:///photo.JPG' },
      {
        url: 'orvanta://history/',
        history: {
          entries: [
            {
              url: 'https://me:pw@b.example/?access_token=x',
              title: 'B',
              state: '{"login":{"password":"x"}}',
            },
            { url: 'file:///gone.html' },
            { url: 'https://shown.example/', state: '{"step":1}' },
            { url: 'javascript:0' },
          ],
          current: 2,
        },
      },
      ...Array.from({ length: 499 }, () => ({ url: 'https://many.example/' })),
    ],
    lastActivePageBySpace: { global: 2, dropped: 0, last: 506, none: null },
  });
  const plain = {
    spaceId: null,
    launchContextSpaceId: null,
    backgroundRetention: null,
    savedAppLaunch: false,
  };
  const nobodys = { ...plain, tabId: null, taskOwnerId: null, active: false };
  expect(tabs.slice(0, 7)).toEqual([
    {
      ...nobodys,
      url: 'https://a.example/',
      tabId: 'a',
      taskOwnerId: 't',
      minimized: true,
      deferred: true,
      title: 'A',
      faviconUrl: '',
    },
    { ...nobodys, url: 'https://b.example/?Access_Token=x#id_token=y', active: true, title: 'B' },
    { ...nobodys, url: 'about:blank' },
    {
      ...nobodys,
      url: 'https://app.example/',
      minimized: true,
      title: '',
      savedAppLaunch: true,
      savedAppId: 'app',
    },
    { ...nobodys, url: 'file:///notes.html', title: 'Notes' },
    { ...nobodys, url: 'file:///photo.JPG', title: '' },
    {
      ...nobodys,
      url: 'orvanta://history',
      title: '',
      history: {
        entries: [
          { url: 'https://b.example/?access_token=x', title: 'B' },
          { url: 'https://shown.example/', title: '', state: '{"step":1}' },
        ],
        current: 1,
      },
    },
  ]);
  expect(tabs).toHaveLength(506);
  expect(lastActivePageBySpace).toEqual({ global: 1, last: 505 });
});

test.each([
  ['of a newer version', '{"version":6,"tabs":[{"url":"https://a.example/"}]}', /\.backup-\d+$/],
  ['that is damaged', '{', /\.corrupt-\d+$/],
])('a file %s counts as empty, and outlives the next saves', async (_, contents, name) => {
  const { store, others, text } = openStore(contents);
  expect(store.read().tabs).toEqual([]);
  await store.writeAsync(sessionAt('one'));
  store.write(sessionAt('two'));
  expect(others()).toEqual([expect.stringMatching(name)]);
  expect(others().map(text)).toEqual([contents]);
  expect(store.read()).toEqual(sessionAt('two'));
});

test('a damaged file costs nothing, and what is no longer in the session is nowhere else', () => {
  const { store, file, others } = openStore();
  store.write(sessionAt('cleared'));
  store.write(sessionAt('kept'));
  expect(readFileSync(`${file}.copy`, 'utf8')).not.toContain('cleared');
  writeFileSync(file, '{"version":5,"tabs":[');
  expect(store.read()).toEqual(sessionAt('kept'));
  expect(others()).toEqual([expect.stringMatching(/\.corrupt-\d+$/)]);
  expect(store.read()).toEqual(sessionAt('kept'));
});

test('the same session is written once, unless somebody has touched the file', async () => {
  const { store, file } = openStore();
  store.write(sessionAt('one'));
  const { ino } = statSync(file);
  await store.writeAsync(sessionAt('one'));
  expect(statSync(file).ino).toBe(ino);
  writeFileSync(file, '');
  store.write(sessionAt('one'));
  expect(store.read()).toEqual(sessionAt('one'));
});

test('a save under way never buries a later one, and never claims a success that was none', async () => {
  const { store, file, others } = openStore();
  const begun = () => new Promise(setImmediate);

  const overtaken = store.writeAsync(sessionAt('old'));
  await begun();
  store.write(sessionAt('new'));
  await overtaken;
  expect(store.read()).toEqual(sessionAt('new'));

  const lost = store.writeAsync(sessionAt('old'));
  rmSync(file);
  mkdirSync(file);
  expect(() => store.write(sessionAt('refused'))).toThrow();
  rmSync(file, { recursive: true });
  await expect(lost).rejects.toThrow();

  const retired = store.writeAsync(sessionAt('old'));
  await begun();
  store.close();
  await expect(retired).rejects.toThrow('The browser session store is closed.');
  expect([store.read().tabs, others()]).toEqual([[], []]);
});
