import type { BrowserImportSummary } from '#shared/browser-import/contract.ts';

export interface BrowserImport {
  /** Null while nothing was imported. */
  readBrowserImportSummary(): Promise<BrowserImportSummary | null>;
}
