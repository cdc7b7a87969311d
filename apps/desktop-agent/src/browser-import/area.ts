import { type RuntimeArea, vacant } from '../area.ts';
import type { BrowserImport } from './contract.ts';

export function create(): RuntimeArea<BrowserImport> {
  return {
    // Stands in for as long as nothing can be imported.
    service: { readBrowserImportSummary: async () => null },
    routes: [{ step: 32, name: 'browserImport', create: vacant }],
  };
}
