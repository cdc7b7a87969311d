import type { None } from '../../contracts/pending.ts';
import type { ControllerArea } from '../page-parts.ts';

export type CastingParts = None;

export const castingArea: ControllerArea<CastingParts> = {
  parts: {},
};
