import type { BrowserImportSummary } from '#shared/browser-import/contract.ts';
import type { SavedApp } from '#shared/home/contract.ts';

/** Sites that the user has at hand. */
export interface UserPlaces {
  listSavedApps(): Promise<readonly SavedApp[]>;
  /** What was taken over from other browsers. */
  readBrowserImportSummary(): Promise<BrowserImportSummary | null>;
}
