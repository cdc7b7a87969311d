import type { BrowserImportContract } from '../../contracts/browser-import/contract.ts';
import { type BundleArea, stub } from '../core/bundle-area.tsx';

export const browserImportArea: BundleArea<BrowserImportContract> = {
  features: {
    chromeImport: stub,
    chromeImportOnboarding: stub,
    chromeImportPanel: stub,
  },
};
