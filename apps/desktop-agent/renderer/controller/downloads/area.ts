import type { None } from '../../contracts/pending.ts';
import type { ControllerArea } from '../page-parts.ts';

export type DownloadsParts = None;

export const downloadsArea: ControllerArea<DownloadsParts> = {
  parts: {},
};
