import type { TabsChromeContract } from '../../../contracts/tabs/chrome/contract.ts';
import type { BundleArea } from '../../core/bundle-area.tsx';
import { createAddressSuggestions } from './address-suggestions.tsx';
import { createBrowserTabs } from './strip/browser-tabs.tsx';
import { minimizedTabs, TabList, TabListAnnouncement, TabsButton } from './tab-list/minimized-tabs.tsx';
import {
  BackButton,
  ForwardButton,
  IncognitoIndicator,
  OpenExternally,
  PageNewTab,
  TabStripNewTab,
} from './toolbar/browser-chrome.tsx';
import { createExecutionStatus } from './toolbar/execution-status.tsx';
import { createMoreMenu } from './toolbar/more-menu.tsx';
import { createPageIdentity } from './toolbar/page-identity.tsx';
import { createReloadControl } from './toolbar/reload-control.tsx';
import { createSaveAppButton } from './toolbar/save-app-button.tsx';
import './bars.css';

export const tabsChromeArea: BundleArea<TabsChromeContract> = {
  features: {
    browserTabs: createBrowserTabs,
    minimizedTabs: () => minimizedTabs,
    addressSuggestions: createAddressSuggestions,
    browserPageIdentity: createPageIdentity,
    browserMoreMenuState: createMoreMenu,
    browserReload: createReloadControl,
    browserExecutionStatus: createExecutionStatus,
    browserSaveApp: createSaveAppButton,
  },
  // Features that are in the page from the start, as the controller looks their elements up.
  atStart: ['browserPageIdentity', 'browserMoreMenuState', 'browserReload', 'addressSuggestions'],
  islands: {
    'browser-back': BackButton,
    'browser-forward': ForwardButton,
    'browser-tab-new': TabStripNewTab,
    'browser-incognito-indicator': IncognitoIndicator,
    'browser-new-tab': PageNewTab,
    'browser-open-external': OpenExternally,
    'minimized-tabs': TabsButton,
    'tab-list-announcement': TabListAnnouncement,
    'tab-list-dialog': TabList,
  },
};
