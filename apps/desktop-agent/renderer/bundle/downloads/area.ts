import type { DownloadsContract } from '../../contracts/downloads/contract.ts';
import type { BundleArea } from '../core/bundle-area.tsx';
import { BrowserDownloadsButton, recentDownloads } from './downloads-button.tsx';
import './downloads.css';

export const downloadsArea: BundleArea<DownloadsContract> = {
  features: {
    browserDownloads: () => ({ sourceReturned: recentDownloads.sourceReturned }),
  },
  islands: { 'browser-downloads': BrowserDownloadsButton },
  start(lifetime) {
    const stop = window.orvanBrowser?.onDownload?.(recentDownloads.hear);
    if (stop) lifetime.add(stop);
  },
};
