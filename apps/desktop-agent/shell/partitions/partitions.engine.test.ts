import { readdir, readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { insideOf } from '../shell.ts';
import { startTestShell, type TestShell } from '../testing/test-shell.ts';
import { startTestSite, type TestSite } from '../testing/test-site.ts';
import type { CookieChange, ShellWindow } from '../types/index.ts';

let started: TestShell;
let site: TestSite;
let window: ShellWindow;

beforeAll(async () => {
  site = await startTestSite({
    '/sign-in': (_, response) => {
      response.setHeader('set-cookie', [
        'session=abc; HttpOnly; SameSite=Strict; Path=/',
        'plain=1; Max-Age=3600',
      ]);
      response.end('<title>Signed in</title><script>localStorage.stored = "yes"</script>');
    },
    '/moved': (_, response) => {
      response.writeHead(302, { location: '/export' });
      response.end();
    },
    '/export': ({ headers }, response) => {
      response.setHeader('content-type', 'application/octet-stream');
      response.end(Buffer.from([0, 255, ...Buffer.from(headers.cookie ?? '')]));
    },
  });
  started = await startTestShell();
  window = await started.openWindow();
});

afterAll(async () => {
  await started?.[Symbol.asyncDispose]();
  await site?.[Symbol.asyncDispose]();
});

test('cookies keep to their partition and say everything about themselves', async () => {
  const { partitions } = started.shell;
  const [one, other] = [partitions.get('one'), partitions.get('other')];
  await using _ = await openPage('one', '/sign-in');
  const url = `${site.origin}/`;
  await other.cookies.set({ url, name: 'session', value: 'mine', sameSite: 'lax', expires: 4e9 });

  expect(await one.cookies.get({ url, name: 'session' })).toEqual([
    {
      name: 'session',
      value: 'abc',
      domain: '127.0.0.1',
      path: '/',
      secure: false,
      httpOnly: true,
      sameSite: 'strict',
    },
  ]);
  const [own] = await other.cookies.get();
  expect(own).toMatchObject({
    value: 'mine',
    sameSite: 'lax',
    expires: expect.closeTo(Date.now() / 1000 + 34_560_000, -5),
  });
  await one.cookies.remove(url, 'session');
  expect((await one.cookies.get()).map(({ name }) => name)).toEqual(['plain']);
  expect(await other.cookies.get({ domain: '127.0.0.1' })).toHaveLength(1);
  await expect(one.cookies.set({ url, name: 'a;b', value: '' })).rejects.toThrow();
});

test('work in a partition begins anew when the person closes its page meanwhile', async () => {
  const page = await openPage('closing', '/');
  const tries: boolean[] = [];
  const cookies = await insideOf(started.shell).sessions.inPartition('closing', async (session) => {
    tries.push(page.view.state.closed);
    await page.view.close();
    return session.send('Network.getAllCookies');
  });
  expect([tries, cookies]).toEqual([[false, true], { cookies: [] }]);
});

test('changes are told, also those a page makes by itself', async () => {
  const { cookies } = started.shell.partitions.get('changing');
  await using page = await openPage('changing', '/');
  const changes: string[] = [];
  const off = cookies.on('changed', ({ cookie, removed, cause }: CookieChange) =>
    changes.push(`${removed ? '-' : '+'}${cookie.name}=${cookie.value} ${cause}`),
  );
  await cookies.get();
  await page.view.evaluate('document.cookie = "a=1"');
  await expect.poll(() => changes).toContain('+a=1 explicit');
  await cookies.set({ url: site.origin, name: 'a', value: '2' });
  await cookies.remove(site.origin, 'a');
  off();
  expect(changes.slice(-3)).toEqual(['-a=1 overwrite', '+a=2 explicit', '-a=2 explicit']);
});

test('a fetch is sent like a page of that address would be opened', async () => {
  const partition = started.shell.partitions.get('one');
  await using _ = await openPage('one', '/sign-in');
  const { status, url, headers, body } = await partition.fetch(`${site.origin}/moved`);
  expect([status, url, headers.get('content-type')]).toEqual([
    200,
    `${site.origin}/export`,
    'application/octet-stream',
  ]);
  expect([...body.slice(0, 2)]).toEqual([0, 255]);
  expect(Buffer.from(body.slice(2)).toString()).toContain('session=abc');
  await expect(partition.fetch('http://127.0.0.1:1/')).rejects.toThrow();
  await expect(partition.fetch(site.origin, { signal: AbortSignal.abort() })).rejects.toThrow('aborted');
});

test('after a restart a persistent partition is as it was, and a private one has left nothing', async () => {
  const { application } = started.shell;
  for (const partition of ['persist:kept', 'private']) await openPage(partition, '/sign-in');
  // The engine writes cookies half a minute later, and one that came just before its end may be lost.
  await expect.poll(storedCookies).toContain('plain');
  await application.quit();
  await application.start();
  window = await started.openWindow();
  const stored = async (partition: string) => {
    await using page = await openPage(partition, '/');
    return await page.view.evaluate('document.cookie + " " + localStorage.stored');
  };
  expect(await stored('persist:kept')).toBe('plain=1 yes');
  expect(await stored('private')).toBe(' undefined');

  const kept = started.shell.partitions.get('persist:kept');
  await kept.clearData({ origin: site.otherOrigin });
  expect(await stored('persist:kept')).toBe('plain=1 yes');
  await kept.clearData();
  expect(await stored('persist:kept')).toBe(' undefined');
});

async function storedCookies(): Promise<string> {
  const files = await readdir(started.folder, { recursive: true });
  const stores = files.filter((file) => basename(file) === 'Cookies');
  return (await Promise.all(stores.map((file) => readFile(join(started.folder, file), 'latin1')))).join();
}

async function openPage(partition: string, path: string) {
  const view = await started.shell.views.create({ window, partition });
  await view.load(`${site.origin}${path}`);
  return { view, [Symbol.asyncDispose]: () => view.close() };
}
