// The methods through which pages list and control downloads, and save files of their own.
import { basename, dirname, join, resolve } from 'node:path';

import { atomicWrite } from '#common/storage/atomic-write.ts';
import { logFailure } from '#common/storage/storage-trouble.ts';
import { textOf } from '#shared/checks.ts';
import type { SavedFile } from '#shared/downloads/contract.ts';
import type { Dialogs, ShellWindow, System } from '#shell/types/index.ts';
import type { MainIpc } from '../bridge/main-ipc.ts';
import { browserFileUrl } from '../tabs/contract.ts';
import type { BrowserDownloads } from './browser-downloads.ts';
import type { Downloads } from './contract.ts';
import type { DownloadHistoryStore } from './download-history.ts';
import { downloadsFolder } from './download-paths.ts';
import {
  type GeneratedFile,
  generatedImagePayload,
  pdfDownloadFilename,
  researchReportPayload,
  writeGeneratedFile,
} from './generated-files.ts';

/** In inches. */
const A4 = Object.freeze({ width: 8.27, height: 11.69 });

/**
 * Allows a single argument of any size. Files are larger than other arguments may be, and have their own
 * limits.
 */
const ONE_FILE = { validate: (args: readonly unknown[]) => args.length === 1 };

export function answerDownloadMethods(
  ipc: MainIpc,
  parts: Pick<BrowserDownloads, 'control'> & {
    readonly history: () => DownloadHistoryStore | undefined;
    readonly system: Pick<System, 'showInFolder'>;
    readonly tell: (window: ShellWindow, notice: string) => void;
  },
): void {
  const { history } = parts;
  ipc.handle('orvan-browser:downloads', async (_, options) => ({
    ok: history() !== undefined,
    entries: (await history()?.list(options?.limit)) ?? [],
  }));
  ipc.handle('orvan-browser:downloads-clear', async () => ({ ok: (await history()?.clear()) ?? false }));
  ipc.handle('orvan-browser:downloads-remove', async (_, id) => ({
    ok: (await history()?.remove(textOf(id))) ?? false,
  }));
  ipc.handle('orvan-browser:download-control', (_, id, action) => parts.control(textOf(id), textOf(action)));
  ipc.handleForCaller('orvan-downloads:reveal', async ({ view }, given) => {
    const path = resolve(textOf(given));
    const isDownload =
      dirname(path) === resolve(await downloadsFolder()) ||
      (await history()?.list())?.some(({ savePath }) => savePath === path);
    if (!isDownload) return { ok: false };
    const shown = await parts.system.showInFolder(path);
    if (!shown.ok) parts.tell(view.window, `Couldn’t show the folder ${dirname(path)}. ${shown.message}`);
    return { ok: shown.ok };
  });
}

export function answerSavingMethods(
  ipc: MainIpc,
  { recordDirectDownload }: Pick<Downloads, 'recordDirectDownload'>,
  dialogs: Pick<Dialogs, 'saveFile'>,
): void {
  let pdfSequence = 0;

  async function save(file: GeneratedFile | undefined): Promise<SavedFile> {
    if (!file) return { ok: false };
    const saved = await writeGeneratedFile(await downloadsFolder(), file).catch(logFailure);
    if (!saved) return { ok: false };
    await recordDirectDownload({
      filename: saved.filename,
      savePath: saved.path,
      totalBytes: file.bytes.length,
    });
    return { ok: true, ...saved };
  }

  ipc.handle('orvan-downloads:save-social-image', (_, image) => save(generatedImagePayload(image)), ONE_FILE);
  ipc.handle(
    'orvan-downloads:save-generated-image',
    (_, image) => save(generatedImagePayload(image)),
    ONE_FILE,
  );
  ipc.handle(
    'orvan-downloads:save-research-report',
    (_, report) => save(researchReportPayload(report)),
    ONE_FILE,
  );

  ipc.handleForCaller('orvan-downloads:task-pdf', async ({ view }, options) => {
    const filePath = await dialogs.saveFile({
      window: view.window,
      title: 'Save response as PDF',
      defaultPath: join(await downloadsFolder(), pdfDownloadFilename(textOf(options?.title), ++pdfSequence)),
      filters: [{ name: 'PDF', extensions: ['pdf'] }],
    });
    if (!filePath) return { ok: false, canceled: true };
    const landscape = options?.landscape === true;
    const pdf = await view.printToPdf({ landscape, background: true, preferPageSize: true, pageSize: A4 });
    await atomicWrite(filePath, pdf);
    await recordDirectDownload({ filename: basename(filePath), savePath: filePath, totalBytes: pdf.length });
    return { ok: true, filePath, fileUrl: browserFileUrl(filePath) };
  });
}
