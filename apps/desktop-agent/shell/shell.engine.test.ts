import { afterAll, beforeAll, expect, test } from 'vitest';
import { hostInPage, startTestShell, type TestShell } from './testing/test-shell.ts';
import { startTestSite, type TestSite } from './testing/test-site.ts';
import type { Sender } from './types/index.ts';

let started: TestShell;
let site: TestSite;

beforeAll(async () => {
  site = await startTestSite({
    '/early': '<title>Early</title><script>window.early = host.ask("settings", "theme")</script>',
    '/unframed': (_, response) => {
      response.writeHead(200, { 'content-type': 'text/html', 'x-frame-options': 'DENY' });
      response.end('<title>Alone</title>');
    },
  });
  started = await startTestShell();
});

afterAll(async () => {
  await started[Symbol.asyncDispose]();
  await site[Symbol.asyncDispose]();
});

test('two windows with three views each show pages of their own', async () => {
  const { windows, views } = started.shell;
  const opened = await Promise.all(
    ['One', 'Two'].map((title) => windows.open({ title, show: 'inactive', page: { partition: 'ui' } })),
  );
  const all = await Promise.all(
    opened.flatMap((window) =>
      [0, 1, 2].map(() => views.create({ window, partition: 'web', visible: true })),
    ),
  );
  await Promise.all(all.map((view, index) => view.load(`${site.origin}/page-${index}`)));

  expect(opened.map((window) => window.views.length)).toEqual([4, 4]);
  expect(all.map((view) => view.state.title)).toEqual(all.map((_, index) => `/page-${index}`));
  const closed = await Promise.all(opened.map((window) => window.close()));
  expect(closed).toEqual([true, true]);
  expect(views.all).toEqual([]);
});

test('a site that forbids framing is the top page of its view', async () => {
  await using page = await openPage();
  expect(await page.view.load(`${site.origin}/unframed`)).toEqual({ ok: true, download: false });
  expect(await page.view.evaluate('[document.title, window === window.top]')).toEqual(['Alone', true]);
});

test("a page's first script gets an answer from the host before it goes on", async () => {
  const off = started.shell.messages.answer('settings', (sender, key) => ({ key, from: sender.url }));
  await using page = await openPage();
  await page.view.load(`${site.origin}/early`);
  off();
  expect(await page.view.evaluate('early', { world: 'page' })).toEqual({
    key: 'theme',
    from: `${site.origin}/early`,
  });
});

test('messages go both ways and bytes stay bytes', async () => {
  const { messages } = started.shell;
  const offs = [
    messages.handle('double', (_, bytes) => Uint8Array.from(bytes as Uint8Array, (byte) => byte * 2)),
    messages.handle('refuse', () => {
      throw new Error('Not today.');
    }),
  ];
  await using page = await openPage();
  await page.view.load(`${site.origin}/`);
  const told = Promise.withResolvers<Sender>();
  offs.push(messages.on('heard', (sender, text) => text === 'hello' && told.resolve(sender)));

  // Long enough to go in several pieces.
  const numbers = 'new Uint8Array(300_000).map((_, index) => index)';
  const doubled = await page.view.evaluate(`host.request("double", ${numbers})`, { world: 'page' });
  expect(doubled).toEqual(new Uint8Array(300_000).map((_, index) => index * 2));
  await expect(page.view.evaluate('host.request("refuse")', { world: 'page' })).rejects.toThrow('Not today.');
  await page.view.evaluate('void host.on("greet", (text) => host.send("heard", text))', { world: 'page' });
  page.view.send('greet', 'hello');
  expect((await told.promise).view).toBe(page.view);
  for (const off of offs) off();
});

async function openPage() {
  const window = await started.openWindow({
    page: { partition: 'web', scripts: [hostInPage('settings', 'double', 'refuse', 'greet', 'heard')] },
  });
  return { view: window.page, window, [Symbol.asyncDispose]: () => window.destroy() };
}
