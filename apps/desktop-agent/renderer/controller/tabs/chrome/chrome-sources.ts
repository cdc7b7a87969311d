import type {
  AddressNavigation,
  ChromeSources,
  ProvidedChromeSources,
} from '../../../contracts/tabs/chrome/sources.ts';
import { browserDisplayDomain } from '../../../page/utilities/url-utils.ts';

/** What other areas tell the browser's chrome: each provides its members when it starts. */
export function createChromeSources(): ProvidedChromeSources {
  const none = () => [];
  const nothing = () => undefined;
  const addressListeners: ((navigation: AddressNavigation) => unknown)[] = [];
  const sources: ProvidedChromeSources = {
    getSavedApps: none,
    savedAppForPage: nothing,
    savedAppIconUrl: () => '',
    getSpaces: none,
    activateSpace: nothing,
    getSavedAppsState: none,
    getImportedBookmarksState: none,
    getImportedRecentSitesState: none,
    getBrowserDestinationIdentity: browserDisplayDomain,
    getCurrentTaskSetup: nothing,
    needsAnswer: () => false,
    provide: (given: Partial<ChromeSources>) => void Object.assign(sources, given),
    onAddressNavigationCommitted: (listener) => void addressListeners.push(listener),
    addressNavigationCommitted: (navigation) =>
      Promise.all(addressListeners.map((listener) => listener(navigation))),
  };
  return sources;
}
