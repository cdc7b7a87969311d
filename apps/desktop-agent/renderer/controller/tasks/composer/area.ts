import type { ComposerAutocomplete } from '../../../contracts/tasks/composer/composer-autocomplete.ts';
import { directBrowserUrl } from '../../../page/utilities/url-utils.ts';
import { feature } from '../../feature.ts';
import type { ControllerArea, PageParts } from '../../page-parts.ts';
import { wireComposers } from './composers.ts';

export interface TasksComposerParts {
  readonly composer: ComposerAutocomplete;
}

export const tasksComposerArea: ControllerArea<TasksComposerParts> = {
  parts: { composer: createAutocomplete },
  start: wireComposers,
};

/**
 * What the composers offer while somebody types. A draft with files is never an address, and a private one is not shown
 * where the user has been.
 */
function createAutocomplete(page: PageParts): ComposerAutocomplete {
  const { browser, privacy } = page.stores;
  const hasFiles = () => feature('chatAttachments').hasAttachments();
  const offersSites = () => !hasFiles() && !privacy.isDraft();
  return feature('composerAutocompleteFeature').init({
    apiRequest: window.OrvanApi.request,
    getCurrentBrowserUrl: () => {
      const address = browser.snapshot().currentBrowserUrl;
      return browser.isBrowserPanelVisible() && /^(https?|file):/.test(address) ? address : '';
    },
    getActiveBrowserIncognito: () => browser.snapshot().activeBrowserIncognito,
    canSearchHomeInput: () => !hasFiles(),
    getHomeNavigationUrl: (text) => (hasFiles() ? '' : directBrowserUrl(text)),
    async getHomeAddressSuggestions(text) {
      const sites = offersSites() ? await page.addressBox.getAddressSuggestions(text) : [];
      return offersSites() ? sites : [];
    },
    submitHomeInput: () => void page.home.submitHome(),
  });
}
