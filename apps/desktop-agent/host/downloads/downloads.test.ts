import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';

import type { ShellWindow } from '#shell/types/index.ts';
import type { MainIpc } from '../bridge/main-ipc.ts';
import { createDownloadHistoryStore, type KeptDownload } from './download-history.ts';
import { downloadsFolder, uniqueDownloadPath } from './download-paths.ts';
import {
  DOCX_MIME_TYPE,
  generatedImagePayload,
  pdfDownloadFilename,
  researchReportPayload,
  writeGeneratedFile,
} from './generated-files.ts';
import { answerDownloadMethods } from './host-methods.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'downloads-'));
});
afterEach(() => rm(folder, { recursive: true }));

test.each([
  ['../../x/passwd', 'passwd'],
  ['..', 'download'],
  ['a:b\n.txt', 'a_b_.txt'],
  // 283 bytes, where a disk takes 255; room is left for a number.
  [`${'あ'.repeat(93)}.pdf`, `${'あ'.repeat(78)}.pdf`],
])('the suggested name %j stays inside the folder as %j', async (suggested, name) => {
  expect(await uniqueDownloadPath(folder, suggested, new Set())).toBe(join(folder, name));
});

test('downloads that begin together take neither an existing name nor each other’s', async () => {
  await writeFile(join(folder, 'report.pdf'), '');
  const reserved = new Set<string>();
  const paths = await Promise.all([1, 2].map(() => uniqueDownloadPath(folder, 'report.pdf', reserved)));
  expect(paths.map((path) => basename(path)).sort()).toEqual(['report (1).pdf', 'report (2).pdf']);
});

test('a Linux desktop may give the folder another name', async () => {
  await writeFile(join(folder, 'user-dirs.dirs'), 'XDG_DOWNLOAD_DIR="$HOME/Descargas"\n');
  expect(await downloadsFolder({ home: '/h', platform: 'linux', settingsFolder: folder })).toBe(
    '/h/Descargas',
  );
});

test('progress is listed without being written, and what ran at the end comes back interrupted', async () => {
  const file = join(folder, 'history.json');
  const store = createDownloadHistoryStore(file);
  const record = {
    id: 'a',
    filename: 'a.zip',
    state: 'progressing',
    paused: true,
    recovery: 'retry',
    sourceUrl: 'https://example.com/a.zip',
    retryFolder: '/chosen',
    savePath: '/a',
  } as KeptDownload;
  await store.upsert(record);
  const written = await readFile(file, 'utf8');
  await store.upsert({ ...record, receivedBytes: 5 });
  expect(await store.list()).toMatchObject([{ receivedBytes: 5, paused: true, savePath: '' }]);
  expect(await readFile(file, 'utf8')).toBe(written);
  // Its address has lost a secret, and would bring another file.
  await store.upsert({ ...record, id: 'b', retryFolder: '', updatedAt: '2000' });
  expect(await createDownloadHistoryStore(file).list()).toMatchObject([
    { state: 'interrupted', paused: false, recovery: 'retry', reason: 'The browser was closed.' },
    { id: 'b', recovery: '', reason: 'The browser was closed. Download it from its page again.' },
  ]);
});

test('a download that no program can show is told to whoever pressed', async () => {
  const window = {} as ShellWindow;
  const savePath = join(folder, 'a.zip');
  const store = createDownloadHistoryStore(join(folder, 'history.json'));
  await store.upsert({ id: 'a', filename: 'a.zip', state: 'completed', savePath } as KeptDownload);
  const methods = new Map<string, (caller: object, ...args: unknown[]) => unknown>();
  const handle = methods.set.bind(methods);
  const told: unknown[] = [];
  answerDownloadMethods({ handle, handleForCaller: handle } as unknown as MainIpc, {
    control: async () => ({ ok: true }),
    history: () => store,
    system: { showInFolder: async () => ({ ok: false, code: 'failed', message: 'No program opens it.' }) },
    tell: (...notice) => told.push(notice),
  });
  const reveal = (path: string) => methods.get('orvan-downloads:reveal')?.({ view: { window } }, path);
  expect(await reveal('/etc/passwd')).toEqual({ ok: false });
  expect(told).toEqual([]);
  expect(await reveal(savePath)).toEqual({ ok: false });
  expect(told).toEqual([[window, `Couldn’t show the folder ${folder}. No program opens it.`]]);
});

test('generated files are what their bytes say, and overwrite nothing', async () => {
  const report = (bytes: Buffer) =>
    researchReportPayload({
      data: bytes.toString('base64'),
      mimeType: DOCX_MIME_TYPE,
      filename: '../../etc/Report 2025.final.docx',
    });
  expect(
    generatedImagePayload({ bytes: Buffer.from('GIF89a, or a program'), filename: 'a.png' }),
  ).toBeUndefined();
  expect(report(Buffer.from('MZ'))).toBeUndefined();
  expect(report(Buffer.alloc(1_400_001, 'PK'))).toBeUndefined();

  const file = report(Buffer.from('PK'))!;
  expect((await writeGeneratedFile(folder, file))?.filename).toBe('Report-2025.final.docx');
  expect((await writeGeneratedFile(folder, file))?.filename).toBe('Report-2025.final-2.docx');
});

test.each([
  ['Weekly plan: Q3', 'Weekly-plan-Q3'],
  ['', 'Task-report'],
  ['???', 'Task-response'],
])('the PDF of %j is named %j', (title, name) => {
  const time = new Date('2025-03-02T09:05:07.042Z');
  expect(pdfDownloadFilename(title, 1, time)).toBe(`${name}-2025-03-02-090507-042Z-1.pdf`);
});
