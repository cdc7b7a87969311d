import { feature } from '../feature.ts';
import type { ControllerArea } from '../page-parts.ts';

export const castingArea: ControllerArea = {
  start(page) {
    page.lifetime.add(feature('browserCast').bind(feature('browserMoreMenuState')));
  },
};
