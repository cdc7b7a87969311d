import type { BrowserDownloads } from './browser-downloads.ts';

export { downloadsFolder, fittingFilename } from './download-paths.ts';

/** A file that the host has written itself. */
export interface DirectDownload {
  readonly filename: string;
  readonly savePath: string;
  readonly totalBytes?: number;
}

export interface Downloads extends Pick<BrowserDownloads, 'downloadTo' | 'confirmQuit'> {
  /** Lists the file among the downloads. Never fails: the file is saved, whatever becomes of the list. */
  recordDirectDownload(file: DirectDownload): Promise<void>;
}
