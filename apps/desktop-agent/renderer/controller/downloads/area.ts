import { feature } from '../feature.ts';
import type { ControllerArea } from '../page-parts.ts';

export const downloadsArea: ControllerArea = {
  start(page) {
    page.browserEvents.on('sourceReturned', (pageId) => feature('browserDownloads').sourceReturned(pageId));
  },
};
