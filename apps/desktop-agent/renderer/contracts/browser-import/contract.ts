import type { ImportPanelFeature } from './import-panel.ts';
import type { ChromeImportOnboardingFeature } from './onboarding-import.ts';

/** Importing from other browsers. */
export interface BrowserImportContract {
  features: {
    chromeImportOnboarding: ChromeImportOnboardingFeature;
    chromeImportPanel: ImportPanelFeature;
  };
}
