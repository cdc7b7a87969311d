import type {
  BrowserImportStatus,
  BrowserImportSummary,
  ImportedBrowserData,
  ImportRefusal,
  ImportRequest,
} from '#shared/browser-import/contract.ts';

export interface BrowserImport {
  /** What can be imported, and what was. */
  getBrowserImportStatus(): Promise<BrowserImportStatus>;
  /** Takes over one profile of another browser. Whatever keeps it from that is answered, fit to show. */
  importBrowserProfile(request: ImportRequest): Promise<ImportedBrowserData | ImportRefusal>;
  /** Null while nothing was imported. */
  readBrowserImportSummary(): Promise<BrowserImportSummary | null>;
}
