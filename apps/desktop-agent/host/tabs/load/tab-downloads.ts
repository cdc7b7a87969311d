import type { Download, Partition } from '#shell/types/index.ts';
import type { Tab } from '../tab.ts';
import type { TabLookup } from '../tab-store.ts';

/** What a partition's downloads mean for their tabs: a navigation has become one, and the page must stay loaded. */
export function followTabDownloads(partition: Partition, store: Pick<TabLookup, 'forView'>): void {
  partition.downloads.on('started', (download) => {
    const tab = download.view && store.forView(download.view);
    if (!tab) return;
    retainPageDownload(tab, download);
    if (tab.loadState.acceptDownload(download.urlChain)) tab.lastLoadError = null;
  });
}

function retainPageDownload(tab: Tab, download: Download): void {
  tab.resourceDownloads++;
  const off = download.on('done', () => {
    off();
    tab.resourceDownloads--;
  });
}
