import type { PendingFeature, PendingGlobal } from '../pending.ts';

/** Importing from other browsers. */
export interface BrowserImportContract {
  features: {
    chromeImport: PendingFeature;
    chromeImportOnboarding: PendingFeature;
    chromeImportPanel: PendingFeature;
  };
  globals: {
    readonly OrvanChromeImportFeature: PendingGlobal;
  };
}
