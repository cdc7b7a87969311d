import { createHash } from 'node:crypto';
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { insideOf } from '../../shell.ts';
import { startTestShell, type TestShell } from '../../testing/test-shell.ts';
import { startTestSite, type TestSite } from '../../testing/test-site.ts';
import type { Download, Downloads, PageView } from '../../types/index.ts';

const SIZE = 50 * 1024 * 1024;
const big = Buffer.alloc(SIZE, 'a big file, ');
const hash = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex');

let started: TestShell;
let site: TestSite;
let folder: string;
let view: PageView;
let downloads: Downloads;
/** Lets the server go on after its first half. */
let rest = Promise.withResolvers<void>();
/** The engine tries a few times by itself. */
let isConnected = false;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'orvanta-downloads-'));
  site = await startTestSite({
    '/': '<title>Files</title><a href="/moved">Big</a><a id="old" href="/old">Old</a>',
    // Node.js sends a header's letters as single bytes when bytes follow it.
    '/old': (_, response) =>
      response
        .writeHead(200, { 'content-disposition': 'attachment; filename="f\xfcr M\xe4rz \x96 5.txt"' })
        .end(Buffer.from('old')),
    '/missing': (_, response) => response.writeHead(404).end('None'),
    '/broken': (request, response) => {
      const from = Number(/bytes=(\d+)-/.exec(request.headers.range ?? '')?.[1] ?? 0);
      const head = { etag: '"1"', 'accept-ranges': 'bytes', 'content-length': SIZE - from };
      const range = { 'content-range': `bytes ${from}-${SIZE - 1}/${SIZE}` };
      response.writeHead(from ? 206 : 200, {
        'content-disposition': 'attachment',
        ...head,
        ...(from && range),
      });
      if (isConnected) response.end(big.subarray(from));
      else response.write(big.subarray(from, Math.max(from, SIZE / 2)), () => response.destroy());
    },
    '/text': '<title>Text</title>One two',
    '/moved': (_, response) => {
      response.writeHead(302, { location: '/big' });
      response.end();
    },
    '/big': async (_, response) => {
      response.writeHead(200, {
        'content-type': 'application/x-big',
        'content-length': SIZE,
        'content-disposition': 'attachment; filename="big.bin"',
      });
      response.write(big.subarray(0, SIZE / 2));
      await rest.promise;
      response.end(big.subarray(SIZE / 2));
    },
  });
  started = await startTestShell();
  downloads = started.shell.partitions.get('web').downloads;
  const window = await started.openWindow();
  view = await started.shell.views.create({ window, partition: 'web' });
  await view.load(`${site.origin}/`);
});

afterAll(async () => {
  await started?.[Symbol.asyncDispose]();
  await site?.[Symbol.asyncDispose]();
  await rm(folder, { recursive: true, force: true });
});

test('a download that ends when nobody can tell why is not taken for cancelled', async () => {
  // As on a full disk, what asks the engine can't be written there.
  const helper = join(started.folder, 'download-helper');
  await writeFile(helper, '');
  const target = { path: join(folder, 'untold.bin') };
  const download = await downloads.begin(`${site.origin}/broken`, { referrer: '', target });
  await expect.poll(() => download.state).toMatchObject({ phase: 'interrupted', canResume: false });
  await download.cancel();
  await rm(helper);
});

test('a big download is paused, resumed and found whole where the host wants it', async () => {
  const savePath = join(folder, 'new', 'big.bin');
  const off = downloads.answerTarget(async () => ({ path: savePath }));
  const download = await begin();
  expect(download).toMatchObject({
    view,
    partition: 'web',
    suggestedFilename: 'big.bin',
    mimeType: 'application/x-big',
    urlChain: [`${site.origin}/moved`, `${site.origin}/big`],
  });
  await download.pause();
  expect(download.state).toMatchObject({ phase: 'progressing', paused: true, canResume: true, savePath });
  rest.resolve();
  await download.resume();
  const done = await ended(download);
  expect(done).toMatchObject({ phase: 'completed', receivedBytes: SIZE, totalBytes: SIZE });
  expect(hash(await readFile(savePath))).toBe(hash(big));
  off();
});

test('a name that an old server sends without saying how its letters are written keeps them, and its ending', async () => {
  const off = downloads.answerTarget(() => undefined);
  expect(await begin('#old')).toMatchObject({ suggestedFilename: 'für März – 5.txt' });
  off();
});

test('a download that nobody wants leaves nothing behind', async () => {
  rest = Promise.withResolvers();
  const off = downloads.answerTarget(() => undefined);
  const refused = await begin();
  expect(await ended(refused)).toMatchObject({ phase: 'cancelled' });
  off();

  const offOther = downloads.answerTarget(() => ({ path: join(folder, 'cancelled.bin') }));
  const cancelled = await begin();
  const done = ended(cancelled);
  await cancelled.cancel();
  expect(await done).toMatchObject({ phase: 'cancelled' });
  offOther();
  rest.resolve();
  expect(await readdir(folder)).toEqual(['new']);
  await expect.poll(() => readdir(join(started.folder, 'unfinished-downloads'))).toEqual([]);
});

test('an address is downloaded while the page stays, objects to being left, and goes where the person wants', async () => {
  rest = Promise.withResolvers();
  await view.evaluate('void (onbeforeunload = (event) => event.preventDefault())', { world: 'page' });
  const heard: string[] = [];
  const off = view.on('navigation-started', ({ url }) => heard.push(url));
  const begin = (path: string, name: string) =>
    downloads.begin(`${site.origin}${path}`, {
      referrer: view.state.url,
      target: { path: join(folder, name) },
    });

  const big = await begin('/moved', 'wanted.bin');
  // The page that asked for it is gone by now.
  rest.resolve();
  const text = await begin('/text', 'text.html');
  expect(await ended(text)).toMatchObject({ phase: 'completed', savePath: join(folder, 'text.html') });
  expect(await readFile(join(folder, 'text.html'), 'utf8')).toContain('One two');
  expect(await ended(big)).toMatchObject({ phase: 'completed', receivedBytes: SIZE });
  expect(big.repeatUrl).toBe(`${site.origin}/moved`);

  await expect(begin('/missing', 'missing')).rejects.toThrow('(404)');
  const target = { path: join(folder, 'dead') };
  await expect(downloads.begin('http://127.0.0.1:1/file', { referrer: '', target })).rejects.toThrow(
    'could not be reached',
  );
  expect([heard, view.state.url]).toEqual([[], `${site.origin}/`]);
  off();
  await view.evaluate('onbeforeunload = null', { world: 'page' });
});

test('a download whose connection breaks says so and goes on from there', async () => {
  const target = { path: join(folder, 'broken.bin') };
  const download = await downloads.begin(`${site.origin}/broken`, { referrer: '', target });
  await expect.poll(() => download.state).toMatchObject({ phase: 'interrupted', canResume: true });
  expect(download.state.failure?.message).toBe('The connection was lost.');
  isConnected = true;
  await download.resume();
  expect(await ended(download)).toMatchObject({ phase: 'completed', failure: undefined });
  expect(hash(await readFile(target.path))).toBe(hash(big));
});

test('a whole download goes beside a file that came to its name, and waits for a folder that refuses it', async () => {
  rest = Promise.withResolvers();
  rest.resolve();
  const taken = join(folder, 'clash.bin');
  await writeFile(taken, 'mine');
  await writeFile(join(folder, 'file'), '');
  const others = [taken, join(folder, 'file', 'in-a-file.bin'), join(folder, 'clash (1).bin')];
  const next = async () => others.shift() ?? '';
  const off = downloads.answerTarget(async () => ({ path: await next(), otherwise: next }));
  const download = await begin();
  await expect.poll(() => download.state).toMatchObject({ phase: 'interrupted', canResume: true });
  expect(download.state.failure).toMatchObject({
    code: 'EEXIST',
    message: 'The file could not be put into its folder.',
  });
  await rm(join(folder, 'file'));
  await download.resume();
  expect(download.state.phase).toBe('completed');
  expect(hash(await readFile(download.state.savePath))).toBe(hash(big));
  expect(await readFile(taken, 'utf8')).toBe('mine');
  off();
});

test('a download whose engine ends is interrupted for good', async () => {
  rest = Promise.withResolvers();
  downloads.answerTarget(() => ({ path: join(folder, 'lost.bin') }));
  const download = await begin();
  const { root } = insideOf(started.shell).engine.connection;
  root.send('Browser.crash').catch(() => {});
  await expect.poll(() => download.state).toMatchObject({ phase: 'interrupted', canResume: false });
  await download.cancel();
  expect(download.state.phase).toBe('cancelled');
  rest.resolve();
});

async function begin(link = 'a'): Promise<Download> {
  const begun = new Promise<Download>((resolve) => {
    const off = downloads.on('started', (download) => {
      off();
      resolve(download);
    });
  });
  await view.evaluate(`document.querySelector("${link}").click()`, { userGesture: true });
  return begun;
}

function ended(download: Download) {
  const { state } = download;
  if (state.phase === 'cancelled' || state.phase === 'completed') return state;
  return new Promise((resolve) => download.on('done', resolve));
}

test('nothing that the engine keeps tells from where a file came, once it has ended', async () => {
  await using own = await startTestShell();
  await own.openWindow();
  const { downloads } = own.shell.partitions.get('ui');
  const target = { path: join(folder, 'private.txt') };
  const download = await downloads.begin(`${site.origin}/text?key=k3y-of-this`, { referrer: '', target });
  await vi.waitFor(() => expect(download.state.phase).toBe('completed'), { timeout: 60_000 });
  await own.shell.application.quit();

  const entries = await readdir(join(own.folder, 'engine'), { recursive: true, withFileTypes: true });
  const files = entries
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name));
  const texts = await Promise.all(files.map((file) => readFile(file, 'latin1')));
  expect(files.filter((_, place) => texts[place]?.includes('k3y-of-this'))).toEqual([]);
});
