import type { None } from '../../contracts/pending.ts';
import type { ControllerArea } from '../page-parts.ts';

export type BrowserImportParts = None;

export const browserImportArea: ControllerArea<BrowserImportParts> = {
  parts: {},
};
