import { feature } from '../feature.ts';
import type { ControllerArea } from '../page-parts.ts';

export const pageToolsArea: ControllerArea = {
  start(page) {
    page.documents.onRoute(async ({ route }) => feature('browserLibrary').activate(route));
    feature('browserLibrary').onHistoryCleared(() => page.tabStrip.clearRecentlyClosedTabs());
  },
};
