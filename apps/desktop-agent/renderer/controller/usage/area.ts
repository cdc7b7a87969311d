import { feature } from '../feature.ts';
import type { ControllerArea } from '../page-parts.ts';

export const usageArea: ControllerArea = {
  start: (page) => page.documents.onRoute(({ route }) => feature('browsingInsights').activate(route)),
};
