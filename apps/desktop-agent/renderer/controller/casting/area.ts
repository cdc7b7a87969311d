import type { None } from '../../contracts/pending.ts';
import { feature } from '../feature.ts';
import type { ControllerArea } from '../page-parts.ts';

export type CastingParts = None;

export const castingArea: ControllerArea<CastingParts> = {
  parts: {},
  start(page) {
    page.lifetime.add(feature('browserCast').bind(feature('browserMoreMenuState')));
  },
};
