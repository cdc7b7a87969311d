// Saving what a tab shows, where the person chooses: the page, a PDF of it, a link, a picture.
import { copyFile, stat, writeFile } from 'node:fs/promises';
import { basename, join, posix } from 'node:path';
import { fileURLToPath } from 'node:url';

import { storageTrouble } from '#common/storage/storage-trouble.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import type { Dialogs, FileFilter, ShellWindow } from '#shell/types/index.ts';
import { type Downloads, downloadsFolder, fittingFilename } from '../downloads/contract.ts';
import type { Tab } from '../tabs/contract.ts';

const LONGEST_NAME = 180;

/** Saves pages and pictures as files. No operation fails: the person is told when a file could not be written. */
export interface PageSaving {
  saveBrowserPage(tab: Tab): Promise<void>;
  saveBrowserContextPdf(tab: Tab): Promise<void>;
  saveBrowserContextUrl(tab: Tab, url: string, suggestedFilename?: string): Promise<void>;
  savePicture(window: ShellWindow, title: string, name: string, png: Uint8Array): Promise<void>;
}

export function createPageSaving(
  dialogs: Pick<Dialogs, 'saveFile' | 'message'>,
  { downloadTo, recordDirectDownload }: Pick<Downloads, 'downloadTo' | 'recordDirectDownload'>,
): PageSaving {
  async function saveAs(
    window: ShellWindow,
    { title, name, filter }: { title: string; name: string; filter?: FileFilter },
    write: (path: string) => Promise<void>,
  ): Promise<void> {
    const defaultPath = join(await downloadsFolder(), fittingFilename(name));
    try {
      const path = await dialogs.saveFile({
        window,
        title,
        defaultPath,
        ...(filter && { filters: [filter] }),
      });
      if (path) await write(path);
    } catch (error) {
      const detail = storageTrouble(error) ?? errorMessage(error);
      const notice = { window, message: 'The file could not be saved.', detail, buttons: ['OK'] };
      await dialogs.message({ ...notice, kind: 'warning' }).catch(() => {});
    }
  }

  /**
   * Adds a saved file to the list of downloads, where the person sees that it has worked. It keeps nothing of
   * a private tab.
   */
  async function listSaved({ incognito }: Tab, savePath: string): Promise<void> {
    if (incognito) return;
    const { size: totalBytes } = await stat(savePath);
    await recordDirectDownload({ filename: basename(savePath), savePath, totalBytes });
  }

  async function saveBrowserPage(tab: Tab): Promise<void> {
    const { view, currentUrl } = tab;
    const contentType = await view.evaluate('document.contentType').catch(() => undefined);
    if (typeof contentType !== 'string' || tab.currentUrl !== currentUrl) return;
    if (!/^(text\/html|application\/xhtml\+xml)$/.test(contentType)) return saveShownFile(tab, contentType);
    const filter = { name: 'Web page', extensions: ['html', 'htm'] };
    const name = pageFilename(tab, filter);
    await saveAs(view.window, { title: 'Save page as', name, filter }, async (path) => {
      if (tab.currentUrl !== currentUrl) throw new Error('The tab has gone on to another page.');
      await view.savePage(path);
      await listSaved(tab, path);
    });
  }

  /** Saves a PDF, a picture or a text that fills the tab as the file that it is. */
  async function saveShownFile(tab: Tab, contentType: string): Promise<void> {
    const { view, currentUrl } = tab;
    if (tab.answersForm) return refuseAnswer(view.window, contentType);
    const url = new URL(currentUrl);
    const own = (url.protocol !== 'blob:' && lastSegmentOf(url)) || view.state.title || 'Download';
    const name = contentType === 'application/pdf' && !/\.pdf$/i.test(own) ? `${own}.pdf` : own;
    if (parseWebUrl(currentUrl)) return saveBrowserContextUrl(tab, currentUrl, name);
    const defaultName = browserContextFilename(name, 'Download');
    await saveAs(view.window, { title: 'Save file as', name: defaultName }, async (path) => {
      if (url.protocol === 'file:') await copyFile(fileURLToPath(url), path);
      else await writeFile(path, await view.call(readShownFile, [currentUrl]));
      await listSaved(tab, path);
    });
  }

  /**
   * Tells the person why a page that answers a form can't be saved. Asked for by its address alone, the site
   * might send something else.
   */
  async function refuseAnswer(window: ShellWindow, contentType: string): Promise<void> {
    const detail =
      contentType === 'application/pdf'
        ? 'It came in answer to a form. The download button above it saves it as it is.'
        : 'It came in answer to a form, and the site might send another one now.';
    const message = 'This file can’t be asked for again.';
    await dialogs.message({ window, message, detail, buttons: ['OK'], kind: 'info' }).catch(() => {});
  }

  function saveBrowserContextPdf(tab: Tab): Promise<void> {
    const { view } = tab;
    const filter = { name: 'PDF', extensions: ['pdf'] };
    return saveAs(
      view.window,
      { title: 'Save page as PDF', name: pageFilename(tab, filter), filter },
      async (path) => {
        await writeFile(path, await view.printToPdf({ background: true, preferPageSize: true }));
        await listSaved(tab, path);
      },
    );
  }

  async function saveBrowserContextUrl(
    { view }: Tab,
    address: string,
    suggestedFilename = '',
  ): Promise<void> {
    const url = parseWebUrl(address);
    if (!url) return;
    const name = browserContextFilename(suggestedFilename || lastSegmentOf(url), 'Download');
    await saveAs(view.window, { title: 'Save link as', name }, (path) => downloadTo(view, url.href, path));
  }

  function savePicture(window: ShellWindow, title: string, name: string, png: Uint8Array): Promise<void> {
    const filter = { name: 'PNG image', extensions: ['png'] };
    return saveAs(window, { title, name: browserContextFilename(name, 'image.png'), filter }, (path) =>
      writeFile(path, png),
    );
  }

  return Object.freeze({ saveBrowserPage, saveBrowserContextPdf, saveBrowserContextUrl, savePicture });
}

/** Runs in the page, which alone can read what it has made itself. */
async function readShownFile(url: string): Promise<Uint8Array> {
  const file = await fetch(url).catch(() => {
    throw new Error('The page that made this file is no longer open.');
  });
  return new Uint8Array(await file.arrayBuffer());
}

function browserContextFilename(name: string, fallback: string): string {
  const clean = name
    .trim()
    .replaceAll(/[<>:"/\\|?*\p{Cc}]/gu, '-')
    .slice(0, LONGEST_NAME);
  return /^\.*$/.test(clean) ? fallback : clean;
}

function pageFilename({ view }: Tab, { extensions }: FileFilter): string {
  const name = browserContextFilename(view.state.title, 'Page');
  const hasExtension = extensions.some((extension) => name.toLowerCase().endsWith(`.${extension}`));
  return hasExtension ? name : `${name}.${extensions[0]}`;
}

function lastSegmentOf({ pathname }: URL): string {
  try {
    return posix.basename(decodeURIComponent(pathname));
  } catch {
    return '';
  }
}
