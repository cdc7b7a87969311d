import type { BrowserImportOperations } from '../../contracts/browser-import/operations.ts';
import type { ControllerArea } from '../page-parts.ts';
import { startImportPage } from './import-page.ts';
import { createImportedDisplay, type ImportedDisplay, startImportedDisplay } from './imported-display.ts';
import { createProfileImport } from './profile-import.ts';

export interface BrowserImportParts {
  readonly browserImport: BrowserImportOperations;
  readonly importedDisplay: ImportedDisplay;
}

export const browserImportArea: ControllerArea<BrowserImportParts> = {
  parts: { browserImport: createProfileImport, importedDisplay: createImportedDisplay },
  start(page) {
    if (page.document.isInternal) startImportPage(page);
    else void startImportedDisplay(page);
  },
};
