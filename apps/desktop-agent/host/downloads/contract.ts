import type { ShellWindow } from '#shell/types/index.ts';
import type { BrowserDownloads } from './browser-downloads.ts';

export { downloadsFolder, fittingFilename } from './download-paths.ts';

/** A file that the host has written itself. */
export interface DirectDownload {
  readonly filename: string;
  readonly savePath: string;
  readonly totalBytes?: number;
}

export interface Downloads extends Pick<BrowserDownloads, 'downloadTo' | 'confirmQuit'> {
  /**
   * Whether the window may close. False when the application would end with it, and the person wants to keep the
   * downloads that are under way.
   */
  mayClose(window: ShellWindow): Promise<boolean>;
  /** Lists the file among the downloads. Never fails: the file is saved, whatever becomes of the list. */
  recordDirectDownload(file: DirectDownload): Promise<void>;
}
