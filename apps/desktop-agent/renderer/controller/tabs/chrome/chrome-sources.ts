import type { ChromeSources, ProvidedChromeSources } from '../../../contracts/tabs/chrome/sources.ts';
import { browserDisplayDomain } from '../../../page/utilities/url-utils.ts';

/** What other areas tell the browser's chrome: each provides its members when it starts. */
export function createChromeSources(): ProvidedChromeSources {
  const none = () => [];
  const nothing = () => undefined;
  const sources: ProvidedChromeSources = {
    getSavedApps: none,
    savedAppForPage: nothing,
    savedAppIconUrl: () => '',
    savedAppFallbackIconUrl: () => '',
    getSpaces: none,
    activateSpace: nothing,
    getSavedAppsState: none,
    getImportedBookmarksState: none,
    getImportedRecentSitesState: none,
    getBrowserDestinationIdentity: browserDisplayDomain,
    onAddressNavigationCommitted: nothing,
    getCurrentTaskSetup: nothing,
    isPageChatPrivate: () => true,
    provide: (given: Partial<ChromeSources>) => void Object.assign(sources, given),
  };
  return sources;
}
