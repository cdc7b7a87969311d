import type { PageToolsContract } from '../../contracts/page-tools/contract.ts';
import { type BundleArea, whenFirstShown } from '../core/bundle-area.tsx';
import { DownloadsPage } from './downloads-page.tsx';
import { HistoryPage } from './history-page.tsx';
import { browserLibrary, useIsActive } from './library.tsx';
import './library.css';

export const pageToolsArea: BundleArea<PageToolsContract> = {
  features: {
    browserLibrary: () => browserLibrary,
  },
  islands: {
    'history-page': whenFirstShown(HistoryPage, () => useIsActive('history')),
    'downloads-page': whenFirstShown(DownloadsPage, () => useIsActive('downloads')),
  },
};
