import type { None } from '../../contracts/pending.ts';
import { feature } from '../feature.ts';
import type { ControllerArea } from '../page-parts.ts';

export type DownloadsParts = None;

export const downloadsArea: ControllerArea<DownloadsParts> = {
  parts: {},
  start(page) {
    page.browserEvents.on('sourceReturned', (pageId) => feature('browserDownloads').sourceReturned(pageId));
  },
};
