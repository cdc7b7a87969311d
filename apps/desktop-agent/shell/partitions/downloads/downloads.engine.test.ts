import { createHash } from 'node:crypto';
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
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

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'orvanta-downloads-'));
  site = await startTestSite({
    '/': '<title>Files</title><a href="/moved">Big</a>',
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

test('a big download is paused, resumed and found whole where the host wants it', async () => {
  const savePath = join(folder, 'new', 'big.bin');
  const off = downloads.answerTarget(async () => savePath);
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

test('a download that nobody wants leaves nothing behind', async () => {
  rest = Promise.withResolvers();
  const off = downloads.answerTarget(() => undefined);
  const refused = await begin();
  expect(await ended(refused)).toMatchObject({ phase: 'cancelled' });
  off();

  const offOther = downloads.answerTarget(() => join(folder, 'cancelled.bin'));
  const cancelled = await begin();
  const done = ended(cancelled);
  await cancelled.cancel();
  expect(await done).toMatchObject({ phase: 'cancelled' });
  offOther();
  rest.resolve();
  expect(await readdir(folder)).toEqual(['new']);
  await expect.poll(() => readdir(join(started.folder, 'unfinished-downloads'))).toEqual([]);
});

test('a download whose engine ends is interrupted for good', async () => {
  rest = Promise.withResolvers();
  downloads.answerTarget(() => join(folder, 'lost.bin'));
  const download = await begin();
  const { root } = insideOf(started.shell).engine.connection;
  root.send('Browser.crash').catch(() => {});
  await expect.poll(() => download.state).toMatchObject({ phase: 'interrupted', canResume: false });
  await download.cancel();
  expect(download.state.phase).toBe('cancelled');
  rest.resolve();
});

async function begin(): Promise<Download> {
  const begun = new Promise<Download>((resolve) => {
    const off = downloads.on('started', (download) => {
      off();
      resolve(download);
    });
  });
  await view.evaluate('document.querySelector("a").click()', { userGesture: true });
  return begun;
}

function ended(download: Download) {
  const { state } = download;
  if (state.phase === 'cancelled' || state.phase === 'completed') return state;
  return new Promise((resolve) => download.on('done', resolve));
}
