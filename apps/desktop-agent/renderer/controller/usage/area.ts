import type { None } from '../../contracts/pending.ts';
import type { ControllerArea } from '../page-parts.ts';

export type UsageParts = None;

export const usageArea: ControllerArea<UsageParts> = {
  parts: {},
};
