import type { BrowserImportContract } from '../../contracts/browser-import/contract.ts';
import { type BundleArea, stub } from '../core/bundle-area.tsx';
import { BrowserImportPage } from './import-page.tsx';
import { chromeImportPanel, followPendingBrowserSetup } from './import-panel.ts';

export const browserImportArea: BundleArea<BrowserImportContract> = {
  features: {
    chromeImport: stub,
    chromeImportOnboarding: stub,
    chromeImportPanel: () => chromeImportPanel,
  },
  islands: { 'browser-import': BrowserImportPage },
  start: (lifetime) => void lifetime.add(followPendingBrowserSetup()),
};
