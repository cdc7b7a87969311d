import { GENERAL_SPACE_KEY, nativeSpaceId, type Space } from '#shared/home/contract.ts';
import { spaceOfPage } from '#shared/tabs/pages.ts';
import type { SavedAppsFeature } from '../../../contracts/home/sidebar.ts';
import type { SavedAppItem } from '../../../contracts/tabs/chrome/sources.ts';
import { useObservableStore } from '../../core/observable-store.ts';
import { spaceList, useActiveSpace } from '../sidebar/space-list.ts';
import { savedAppIconUrls } from '../site-icon.tsx';
import { filing, loadFolders } from './folders.ts';
import {
  library,
  loadSavedApps,
  persistSavedAppPageUrls,
  renderSavedApps,
  savedAppOwnsPage,
  savedPlaceOf,
} from './library.ts';
import { findOpenSavedAppPage, itemShowsPage, railItems, type SavedAppRailItem } from './rail-items.ts';
import { type RowList, sidebarRowsWithFolders } from './rows.ts';

export const savedApps: SavedAppsFeature = {
  configure: ({ openSavedAppUrl }) => void library.patch({ launch: openSavedAppUrl }),
  subscribe(listener) {
    let known = library.snapshot().apps;
    return library.subscribe(() => {
      if (known === library.snapshot().apps) return;
      known = library.snapshot().apps;
      listener();
    });
  },
  getSavedAppsState: () => library.snapshot().apps,
  isLoaded: () => library.snapshot().isLoaded,
  refreshSavedApps: async () => void (await Promise.all([loadSavedApps(), loadFolders()])),
  renderSavedApps,
  showBrowser: (situation) => void library.patch(situation),
  persistSavedAppPageUrls,

  railItemForPage(page) {
    const { app, account } = savedPlaceOf(page);
    const space = spaceList.available().find((one) => nativeSpaceId(one) === spaceOfPage(page));
    if (!app || !space) return null;
    const item = railItems({ ...library.snapshot(), apps: [app] }, space).find((one) =>
      itemShowsPage(one, page),
    );
    const isListed = !app.supportsAccounts || item?.accounts.some(({ id }) => id === account?.id);
    return item && isListed ? searchItem(item, space) : null;
  },
  getSearchItems: () =>
    spaceList
      .available()
      .flatMap((space) => railItems(library.snapshot(), space).map((item) => searchItem(item, space))),
  savedAppIconUrls,
  savedAppOwnsPage,
};

function searchItem(item: SavedAppRailItem, space: Space): SavedAppItem {
  return { ...item, currentAccountId: item.currentAccount?.id, spaceId: nativeSpaceId(space) };
}

/** Goes to the tab that shows the row's app already, or opens it where the user left it. */
export function openRailItem(item: SavedAppRailItem, account = item.currentAccount): void {
  const { launch, pages } = library.snapshot();
  const savedAppAccountId = account?.id ?? '';
  const open = item.app && findOpenSavedAppPage(pages, spaceList.active(), item.app, savedAppAccountId);
  launch?.({
    url: account?.url ?? item.url,
    savedAppId: item.app?.id ?? item.id,
    savedAppAccountId,
    resumePageId: open?.id ?? '',
  });
}

/** The rows of the active Space. Until the Spaces are there, nobody knows what Work hides. */
export function useRowList(): RowList & { readonly space: Space | null } {
  const space = useActiveSpace();
  const sources = useObservableStore(library);
  const filed = useObservableStore(filing);
  const spaceId = space?.id ?? GENERAL_SPACE_KEY;
  return {
    space,
    spaceId,
    rows: space ? sidebarRowsWithFolders(railItems(sources, space), filed, spaceId) : [],
  };
}
