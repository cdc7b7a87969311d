import type { None } from '../../contracts/pending.ts';
import type { ControllerArea } from '../page-parts.ts';

export type DocumentsParts = None;

export const documentsArea: ControllerArea<DocumentsParts> = {
  parts: {},
};
