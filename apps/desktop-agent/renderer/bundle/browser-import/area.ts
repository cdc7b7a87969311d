import type { BrowserImportContract } from '../../contracts/browser-import/contract.ts';
import type { BundleArea } from '../core/bundle-area.tsx';
import { BrowserImportPage } from './import-page.tsx';
import { chromeImportPanel, followPendingBrowserSetup } from './import-panel.ts';
import { createOnboardingImport } from './onboarding-import.ts';

export const browserImportArea: BundleArea<BrowserImportContract> = {
  features: {
    chromeImportOnboarding: () => Object.freeze({ init: createOnboardingImport }),
    chromeImportPanel: () => chromeImportPanel,
  },
  islands: { 'browser-import': BrowserImportPage },
  start: (lifetime) => void lifetime.add(followPendingBrowserSetup()),
};
