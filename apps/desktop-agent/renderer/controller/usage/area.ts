import type { None } from '../../contracts/pending.ts';
import { feature } from '../feature.ts';
import type { ControllerArea } from '../page-parts.ts';

export type UsageParts = None;

export const usageArea: ControllerArea<UsageParts> = {
  parts: {},
  start: (page) => page.documents.onRoute(({ route }) => feature('browsingInsights').activate(route)),
};
