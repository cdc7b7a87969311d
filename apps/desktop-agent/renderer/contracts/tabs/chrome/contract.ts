import type { PendingFeature } from '../../pending.ts';
import type { BrowserExecutionStatusFeature } from './browser-execution-status.ts';

/** Tab strip, toolbar and address box. */
export interface TabsChromeContract {
  features: {
    browserTabs: PendingFeature;
    browserTabsFeature: PendingFeature;
    minimizedTabs: PendingFeature;
    browserNavigation: PendingFeature;
    addressSuggestions: PendingFeature;
    addressSuggestionsFeature: PendingFeature;
    browserPageIdentity: PendingFeature;
    browserActionMenu: PendingFeature;
    browserActionMenuMounts: PendingFeature;
    browserMoreMenuState: PendingFeature;
    browserOverlay: PendingFeature;
    browserExecutionStatus: BrowserExecutionStatusFeature;
    browserSaveApp: PendingFeature;
  };
  surfaces: {
    browserNavigation: string;
    browserChrome:
      | 'browser-tab-new'
      | 'new-browser-tab'
      | 'browser-incognito-indicator'
      | 'browser-new-tab'
      | 'browser-open-external';
    browserActionMenus: string;
  };
}
