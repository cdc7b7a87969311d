import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { expect, test } from 'vitest';

import { insideOf } from '#shell/shell.ts';
import { createPerson } from '#shell/testing/person.ts';
import { waitLonger } from '#shell/testing/shared-browser.ts';
import { startTestSite } from '#shell/testing/test-site.ts';
import type { Shell } from '#shell/types/index.ts';
import { keptPageOf } from '../tab.ts';
import { TAB_AREA, tabsOnOneEngine } from '../testing/open-test-tabs.ts';

const openTestTabs = tabsOnOneEngine();

test('after a lost connection a page comes back by itself, and a form is not sent again', async () => {
  await using site = await startTestSite({
    '/shop': '<!doctype html><form method="post" action="/pay"></form>',
  });
  await using stage = await openTestTabs();
  await stage.openWindow();
  await stage.host.create({ url: `${site.origin}/start`, bounds: TAB_AREA });
  const tab = await stage.loaded(`${site.origin}/start`);

  // The connection is gone for the first request of each address, and back for any further one.
  const endpoint = await stage.shell.automation.open({
    port: 0,
    secret: 'test',
    offers: (view) => view === tab.view,
  });
  await using browser = waitLonger(await chromium.connectOverCDP(endpoint.url));
  const sent: string[] = [];
  await browser
    .contexts()[0]
    ?.pages()[0]
    ?.route(/\/(shop|pay)$/, (route) => {
      const request = `${route.request().method()} ${new URL(route.request().url()).pathname}`;
      const isFirst = !sent.includes(request);
      sent.push(request);
      return isFirst ? route.abort('internetdisconnected') : route.continue();
    });

  await stage.host.open({ id: tab.id, url: `${site.origin}/shop` });
  await stage.loaded(`${site.origin}/shop`);
  await tab.view.evaluate('document.forms[0].submit()');
  await expect
    .poll(tab.loadState.snapshot)
    .toMatchObject({ phase: 'network-review', recoveryRequired: true });
  expect(tab.loadState.retryDestination()).toBe('');
  expect(sent).toEqual(['GET /shop', 'GET /shop', 'POST /pay']);
});

test('a reload sends a form again only when the person says so', async () => {
  const paid: string[] = [];
  await using site = await startTestSite({
    '/shop': '<!doctype html><form method="post" action="/pay"></form>',
    '/pay': ({ method = '' }, response) => {
      paid.push(method);
      response.writeHead(200, { 'content-type': 'text/html' }).end('<title>Paid</title>');
    },
  });
  await using stage = await openTestTabs();
  const person = createPerson(stage.shell);
  await stage.openWindow();
  await stage.host.create({ url: `${site.origin}/shop`, bounds: TAB_AREA });
  const tab = await stage.loaded(`${site.origin}/shop`);
  await tab.view.evaluate('document.forms[0].submit()');
  // Were everything to end as soon as the answer is there, it would come back as one.
  while (keptPageOf(tab).url !== `${site.origin}/pay`) await new Promise(setImmediate);
  expect(keptPageOf(tab).answersForm).toBe(true);
  await stage.loaded(`${site.origin}/pay`);

  for (const answer of ['Cancel', 'Send again']) {
    const reloaded = stage.tabs.reloadBrowserPage(tab);
    await person.press(answer);
    expect(await reloaded).toBe(true);
  }
  await expect.poll(() => paid).toEqual(['POST', 'POST']);
  // Whoever enters the address again wants the page, not another payment.
  await stage.host.navigate({ id: tab.id, action: 'reload', isEntered: true });
  await expect.poll(() => paid).toEqual(['POST', 'POST', 'GET']);
  await stage.host.open({ id: tab.id, url: `${site.origin}/shop` });
  await stage.loaded(`${site.origin}/shop`);
  expect(tab.answersForm).toBe(false);
});

test('a tab that never got its first page, stopped or dead, keeps the address and offers a reload', async () => {
  let isSlow = true;
  await using site = await startTestSite({
    '/slow': (_, response) => void (isSlow || response.end('<title>Here</title>')),
  });
  await using stage = await openTestTabs();
  const { host, shell } = stage;
  const url = `${site.origin}/slow`;
  const pageProcesses = () => pageProcessesOf(shell);
  const openSlowly = async () => {
    const asked = site.requests.length;
    await host.create({ url, bounds: TAB_AREA });
    await expect.poll(() => site.requests.length).toBeGreaterThan(asked);
  };
  const listed = async () => (await host.listPages()).pages;
  await stage.openWindow();

  const others = await pageProcesses();
  await openSlowly();
  const killed = (await pageProcesses()).difference(others);
  for (const id of killed) process.kill(id, 'SIGKILL');
  // How much the engine tells depends on whether the blank page had the same process.
  await expect
    .poll(listed)
    .toMatchObject([{ url, title: '127.0.0.1', loading: false, loadState: { recoveryRequired: true } }]);
  // The next tab must not get one that was kept in reserve, and isn't known to be dead yet.
  await expect.poll(async () => (await pageProcesses()).isDisjointFrom(killed)).toBe(true);

  await openSlowly();
  await host.navigate({ action: 'stop' });
  const stopped = { url, loading: false, loadState: { phase: 'stopped', recoveryRequired: true } };
  await expect.poll(listed).toMatchObject([{ url }, stopped]);

  isSlow = false;
  for (const { id } of await listed()) await host.navigate({ id, action: 'reload' });
  const loaded = { url, title: 'Here', loadState: { phase: 'ready' } };
  await expect.poll(listed).toMatchObject([loaded, loaded]);
});

test.for(['typed', 'clicked'])(
  'a tab whose process dies on its way still goes to a %s address',
  async (way) => {
    let isSlow = true;
    await using site = await startTestSite({
      '/here': '<title>Here</title><a href="/slow">Next</a>',
      '/slow': (_, response) => void (isSlow || response.end('<title>There</title>')),
    });
    await using stage = await openTestTabs();
    const { host, shell } = stage;
    const url = `${site.origin}/slow`;
    await stage.openWindow();
    const others = await pageProcessesOf(shell);
    await host.create({ url: `${site.origin}/here`, bounds: TAB_AREA });
    const tab = await stage.loaded(`${site.origin}/here`);

    if (way === 'typed') await host.open({ id: tab.id, url });
    else await tab.view.evaluate('document.links[0].click()', { userGesture: true });
    await expect.poll(() => site.requests.at(-1)?.url).toBe('/slow');
    for (const id of (await pageProcessesOf(shell)).difference(others)) process.kill(id, 'SIGKILL');
    const listed = async () => (await host.listPages()).pages;
    await expect.poll(listed).toMatchObject([{ url, loadState: { phase: 'renderer-exited' } }]);
    expect(keptPageOf(tab).url).toBe(url);

    isSlow = false;
    await host.navigate({ id: tab.id, action: 'reload' });
    await stage.loaded(url);
    const { entries } = await tab.view.history();
    expect(entries.map((entry) => entry.url)).toEqual([`${site.origin}/here`, url]);
  },
);

test('whoever gives up the next page is told again why the one before could not open', async () => {
  await using site = await startTestSite({ '/slow': () => {} });
  await using stage = await openTestTabs();
  const { host } = stage;
  await stage.openWindow();
  const { id } = await host.create({ url: site.origin.replace('http:', 'https:'), bounds: TAB_AREA });
  const reason = () => stage.tabs.get(id)?.lastLoadError?.description;
  await expect.poll(reason).toBe('ERR_SSL_PROTOCOL_ERROR');
  await host.open({ id, url: `${site.origin}/slow` });
  await expect.poll(() => site.requests.at(-1)?.url).toBe('/slow');
  expect(reason()).toBe(undefined);
  await host.navigate({ action: 'stop' });
  await expect.poll(reason).toBe('ERR_SSL_PROTOCOL_ERROR');
});

test('a site without a secure page opens all the same, unless the person has typed https', async () => {
  await using site = await startTestSite();
  await using stage = await openTestTabs();
  await stage.openWindow();
  await stage.host.create({ url: `${site.origin}/start`, bounds: TAB_AREA });
  const tab = await stage.loaded(`${site.origin}/start`);
  const secure = site.origin.replace('http:', 'https:');
  await stage.host.open({ id: tab.id, url: `${secure}/plain`, schemeIsGuessed: true });
  await stage.loaded(`${site.origin}/plain`);
  const { entries } = await tab.view.history();
  expect(entries.map(({ url }) => url)).toEqual([`${site.origin}/start`, `${site.origin}/plain`]);

  await stage.host.open({ id: tab.id, url: `${secure}/typed` });
  await expect.poll(() => tab.lastLoadError?.description).toBe('ERR_SSL_PROTOCOL_ERROR');
  expect(tab.pendingUrl).toBe('');
});

test('loads are logged by their site alone, and visits remembered without secrets', async () => {
  await using site = await startTestSite({
    '/short': (_, response) => void response.writeHead(302, { location: '/long?token=secret' }).end(),
    '/long': '<!doctype html><title>Long</title><link rel="icon" href="/icon.svg">',
    '/broken': (request) => void request.socket.destroy(),
    '/file': (_, response) =>
      void response.writeHead(200, { 'content-disposition': 'attachment' }).write('x'.repeat(4_096)),
  });
  await using stage = await openTestTabs();
  const { host, profile } = stage;
  await stage.openWindow();
  await host.create({ url: `${site.otherOrigin}/private`, incognito: true });
  await stage.loaded(`${site.otherOrigin}/private`);
  await host.create({ url: `${site.origin}/short#part`, title: 'Typed' });
  const tab = await stage.loaded(`${site.origin}/long?token=secret#part`);

  await expect
    .poll(async () => (await host.getHistory()).entries)
    .toMatchObject([
      { url: `${site.origin}/short#part`, title: 'Typed' },
      {
        url: `${site.origin}/long#part`,
        title: 'Long',
        faviconUrl: `${site.origin}/icon.svg`,
        visitCount: 1,
      },
    ]);
  expect((await host.getAddressSuggestions('long')).suggestions).toHaveLength(1);
  expect((await host.getAddressSuggestions('long', { incognito: true })).suggestions).toEqual([]);

  const log = () => readFile(join(profile.activeProfileRoot(), 'data', 'service-diagnostics.jsonl'), 'utf8');
  await expect.poll(log).toContain('responseEnd');
  await host.open({ id: tab.id, url: `${site.origin}/broken` });
  await expect.poll(log).toContain('"failed"');
  // A failure may be told a moment after the stop that it caused.
  const lines = (await log())
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line))
    .filter(({ phase }) => phase !== 'stopped');
  expect(lines.map(({ event, phase }) => `${event.replace('browser_navigation_', '')} ${phase}`)).toEqual([
    'started awaiting_document',
    'committed document_committed',
    'finished complete',
    'timing complete',
    'started awaiting_document',
    'finished failed',
  ]);
  expect(new Set(lines.map(({ origin }) => origin))).toEqual(new Set([site.origin]));

  stage.shell.partitions
    .get(tab.partition)
    .downloads.answerTarget(() => ({ path: join(profile.activeProfileRoot(), 'file') }));
  await host.open({ id: tab.id, url: `${site.origin}/file` });
  await expect.poll(() => [tab.loadState.snapshot().phase, tab.resourceDownloads]).toEqual(['download', 1]);
});

test('a page that is loaded again while its site is away keeps its name', async () => {
  const site = await startTestSite({ '/letter': '<title>Letter</title>' });
  const url = `${site.origin}/letter`;
  await using stage = await openTestTabs();
  const { host } = stage;
  await stage.openWindow();
  const { id } = await host.create({ url });
  await stage.loaded(url);
  await site[Symbol.asyncDispose]();
  await host.navigate({ id, action: 'reload' });
  const listed = async () => (await host.listPages()).pages;
  await expect.poll(listed).toMatchObject([{ url, loading: false, loadState: { phase: 'failed' } }]);
  expect(await listed()).toMatchObject([{ title: 'Letter' }]);
});

test('a tab that comes back while its site is away keeps its name, however often it is tried again', async () => {
  // Nobody listens there, nor is given that port meanwhile.
  const url = 'http://127.0.0.1:81/letter';
  await using stage = await openTestTabs();
  const { host } = stage;
  const listed = async () => (await host.listPages()).pages;
  await stage.openWindow();
  const { id } = await host.create({ url, title: 'Letter', deferLoad: true, activate: false });
  for (const navigation of [1, 2]) {
    await host.navigate({ id, action: 'reload' });
    const failed = { url, loading: false, loadState: { navigation, phase: 'failed' } };
    await expect.poll(listed).toMatchObject([failed]);
    expect(await listed()).toMatchObject([{ title: 'Letter' }]);
  }
  expect(keptPageOf(stage.tabs.get(id)!).title).toBe('Letter');
});

test('a tab whose page is still on its way back goes on to it after a download', async () => {
  let isSlow = true;
  await using site = await startTestSite({
    '/letter': (_, response) => void (isSlow || response.end('<title>Letter</title>')),
    '/file': (_, response) =>
      void response.writeHead(200, { 'content-disposition': 'attachment' }).end('file'),
  });
  await using stage = await openTestTabs();
  const { host, shell, profile } = stage;
  const url = `${site.origin}/letter`;
  await stage.openWindow();
  const { id } = await host.create({ url, deferLoad: true, activate: false });
  const { partition } = stage.tabs.get(id)!;
  const path = join(profile.activeProfileRoot(), 'file');
  shell.partitions.get(partition).downloads.answerTarget(() => ({ path }));
  await host.navigate({ id, action: 'reload' });
  await expect.poll(() => site.requests.at(-1)?.url).toBe('/letter');

  isSlow = false;
  await host.open({ id, url: `${site.origin}/file` });
  expect((await stage.loaded(url)).id).toBe(id);
  await expect.poll(() => readFile(path, 'utf8')).toBe('file');
});

async function pageProcessesOf(shell: Shell): Promise<Set<number>> {
  const { processInfo } = await insideOf(shell).engine.connection.root.send('SystemInfo.getProcessInfo');
  return new Set(processInfo.filter(({ type }) => type === 'renderer').map(({ id }) => id));
}
