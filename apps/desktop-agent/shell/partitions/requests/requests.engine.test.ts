import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { startTestShell, type TestShell } from '../../testing/test-shell.ts';
import { startTestSite, type TestSite } from '../../testing/test-site.ts';
import type { HeaderList, PageView, Requests, ShellWindow } from '../../types/index.ts';

let started: TestShell;
let site: TestSite;
let window: ShellWindow;
let requests: Requests;
const offs: (() => void)[] = [];

beforeAll(async () => {
  const script = (source: string) => (_: unknown, response: import('node:http').ServerResponse) => {
    response.setHeader('content-type', 'text/javascript');
    response.end(source);
  };
  const asking = "fetch('/tracker').catch(() => {}).then(() => fetch('/wanted'))";
  site = await startTestSite({
    '/page': `<title>Page</title><script>${asking}; new Worker('/worker.js')</script><iframe src="/frame"></iframe>`,
    '/frame': `<title>Frame</title><script>${asking}</script>`,
    '/worker.js': script(asking),
    '/first': (_, response) => {
      response.writeHead(302, { location: '/second' });
      response.end();
    },
    '/cookies': (_, response) => {
      response.setHeader('set-cookie', ['good=1', 'tracking=1; Path=/']);
      response.end('<title>Cookies</title>');
    },
  });
  started = await startTestShell();
  requests = started.shell.partitions.get('web').requests;
  window = await started.openWindow();
});
afterEach(() => {
  for (const off of offs.splice(0)) off();
});
afterAll(async () => {
  await started?.[Symbol.asyncDispose]();
  await site?.[Symbol.asyncDispose]();
});

test("web pages open none of the application's own servers, whichever way they try", async () => {
  await using web = await startTestSite();
  await using own = await startTestSite();
  const { partitions, views } = started.shell;
  partitions.reserveServers({
    partitions: ['ui'],
    addresses: () => ['', `${own.origin}/secret`],
    isPublic: ({ pathname }) => pathname === '/mailed',
  });
  const view = await views.create({ window, partition: 'web' });
  for (const attempt of [
    `location = 'http://shell.localhost//'`,
    `location = '${own.origin}/'`,
    `document.body.innerHTML = '<iframe src="${own.origin}/"></iframe>'`,
    `document.body.innerHTML = '<form method="post" action="${own.origin}/">'; document.forms[0].submit()`,
  ]) {
    await view.load(`${web.origin}/`);
    const failed = new Promise((resolve) => offs.push(view.on('load-failed', resolve)));
    await view.evaluate(`{ ${attempt} } 0`);
    expect(await failed).toMatchObject({ description: 'ERR_ACCESS_DENIED' });
  }
  expect(own.requests).toEqual([]);
  expect(await view.load(`${own.origin}/mailed`)).toMatchObject({ ok: true });
  await view.close();
  expect(await window.page.load(`${own.origin}/`)).toMatchObject({ ok: true });
});

test('a tracker is cancelled and a header changed, for the page, its frame and its worker', async () => {
  const order: string[] = [];
  offs.push(
    requests.beforeSend(async ({ url }) => (url.endsWith('/tracker') ? { cancel: true } : undefined)),
    requests.beforeSend(({ headers, type, frame }) => {
      order.push(`${type} ${frame ? 'framed' : ''}`);
      return { headers: [...headers, ['X-Told', 'yes']] };
    }),
    requests.beforeSend(
      () => {
        throw new Error('A hook that fails changes nothing.');
      },
      { types: ['main-frame'] },
    ),
  );
  const view = await openView();
  view.on('navigation-started', ({ mainFrame }) => mainFrame && order.push('started'));
  await view.load(`${site.origin}/page`);
  const seen = () => site.requests.map(({ url }) => url);
  await expect.poll(() => seen().filter((url) => url === '/wanted')).toHaveLength(3);
  expect(seen()).not.toContain('/tracker');
  expect(site.requests.every(({ headers }) => headers['x-told'] === 'yes')).toBe(true);
  expect(order.slice(0, 2)).toEqual(['started', 'main-frame framed']);
  expect(order).toContain('sub-frame framed');
  await view.close();
});

test('one id follows a request over its redirects to its end', async () => {
  const told: unknown[] = [];
  const note = (what: string) => (request: { id: number; url: string; status?: number; error?: string }) =>
    told.push([what, request.id, new URL(request.url).pathname, request.error ?? request.status]);
  offs.push(
    requests.beforeSend(
      (request) => {
        note('sent')(request);
        if (request.url.endsWith('/second')) return { redirectTo: `${site.origin}/third` };
        return request.url.endsWith('/blocked') ? { cancel: true } : undefined;
      },
      { types: ['main-frame'] },
    ),
    requests.redirected(note('redirected'), { types: ['main-frame'] }),
    requests.completed(note('completed'), { types: ['main-frame'] }),
    requests.failed(note('failed'), { types: ['main-frame'] }),
  );
  const view = await openView();
  await view.load(`${site.origin}/first`);
  expect(view.state.url).toBe(`${site.origin}/third`);
  await expect.poll(() => told.length).toBe(6);
  const [[, id]] = told as [[string, number]];
  expect(told).toEqual([
    ['sent', id, '/first', undefined],
    ['redirected', id, '/first', 302],
    ['sent', id, '/second', undefined],
    ['redirected', id, '/second', 307],
    ['sent', id, '/third', undefined],
    ['completed', id, '/third', 200],
  ]);
  expect(await view.load(`${site.origin}/blocked`)).toMatchObject({ ok: false });
  // Other requests, such as that for the page's icon, take ids in between.
  const [, blockedId] = told[6] as [string, number];
  expect(blockedId).not.toBe(id);
  await expect
    .poll(() => told.at(-1))
    .toEqual(['failed', blockedId, '/blocked', 'net::ERR_BLOCKED_BY_CLIENT']);
  await view.close();
});

test('cookies can be withheld on both ways', async () => {
  const without = (headers: HeaderList, text: string) => headers.filter(([, value]) => !value.includes(text));
  const view = await openView();
  offs.push(requests.headersReceived(({ headers }) => ({ headers: without(headers, 'tracking') })));
  await view.load(`${site.origin}/cookies`);
  expect(await view.evaluate('document.cookie')).toBe('good=1');
  await view.load(`${site.origin}/again`);
  expect(site.requests.findLast(({ url }) => url === '/again')?.headers.cookie).toBe('good=1');

  offs.push(requests.beforeSend(({ headers }) => ({ headers: without(headers, 'good') })));
  await view.load(`${site.origin}/hidden`);
  expect(site.requests.findLast(({ url }) => url === '/hidden')?.headers.cookie).toBe('');
  await view.close();
});

const openView = (): Promise<PageView> => started.shell.views.create({ window, partition: 'web' });
