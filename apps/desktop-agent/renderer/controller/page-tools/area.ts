import type { None } from '../../contracts/pending.ts';
import { feature } from '../feature.ts';
import type { ControllerArea } from '../page-parts.ts';

export type PageToolsParts = None;

export const pageToolsArea: ControllerArea<PageToolsParts> = {
  parts: {},
  start(page) {
    page.documents.onRoute(async ({ route }) => feature('browserLibrary').activate(route));
    feature('browserLibrary').onHistoryCleared(() => page.tabStrip.clearRecentlyClosedTabs());
  },
};
