import type { TabsChromeContract } from '../../../contracts/tabs/chrome/contract.ts';
import { type BundleArea, stub } from '../../core/bundle-area.tsx';
import {
  IncognitoIndicator,
  OpenExternally,
  PageNewTab,
  TabStripNewTab,
  ToolbarNewTab,
} from './browser-chrome.tsx';
import { BackButton, ForwardButton } from './history-buttons.tsx';
import './bars.css';

export const tabsChromeArea: BundleArea<TabsChromeContract> = {
  features: {
    browserTabs: stub,
    browserTabsFeature: stub,
    minimizedTabs: stub,
    browserNavigation: stub,
    addressSuggestions: stub,
    addressSuggestionsFeature: stub,
    browserPageIdentity: stub,
    browserActionMenu: stub,
    browserActionMenuMounts: stub,
    browserMoreMenuState: stub,
    browserOverlay: stub,
    browserExecutionStatus: stub,
    browserSaveApp: stub,
  },
  islands: {
    'browser-back': BackButton,
    'browser-forward': ForwardButton,
    'browser-tab-new': TabStripNewTab,
    'new-browser-tab': ToolbarNewTab,
    'browser-incognito-indicator': IncognitoIndicator,
    'browser-new-tab': PageNewTab,
    'browser-open-external': OpenExternally,
  },
};
