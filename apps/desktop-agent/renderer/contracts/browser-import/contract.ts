import type { PendingFeature } from '../pending.ts';
import type { ImportPanelFeature } from './import-panel.ts';

/** Importing from other browsers. */
export interface BrowserImportContract {
  features: {
    chromeImport: PendingFeature;
    chromeImportOnboarding: PendingFeature;
    chromeImportPanel: ImportPanelFeature;
  };
}
