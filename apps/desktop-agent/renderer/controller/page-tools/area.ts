import type { None } from '../../contracts/pending.ts';
import type { ControllerArea } from '../page-parts.ts';

export type PageToolsParts = None;

export const pageToolsArea: ControllerArea<PageToolsParts> = {
  parts: {},
};
