/*
 * Maps the feature keys of the tab strip and toolbar to their interfaces, and two surface names to
 * the control ids they accept. It consists of types alone, so nothing here runs.
 */
import type { BrowserTabsFeature, MinimizedTabsFeature } from './tab-strip.ts';
import type {
  AddressSuggestionsFeature,
  BrowserExecutionStatusFeature,
  BrowserMoreMenuFeature,
  BrowserPageIdentityFeature,
  BrowserReloadFeature,
  BrowserSaveAppFeature,
} from './toolbar.ts';

/** Tab strip, toolbar and address box. */
export interface TabsChromeContract {
  features: {
    browserTabs: BrowserTabsFeature;
    minimizedTabs: MinimizedTabsFeature;
    addressSuggestions: AddressSuggestionsFeature;
    browserPageIdentity: BrowserPageIdentityFeature;
    browserMoreMenuState: BrowserMoreMenuFeature;
    browserReload: BrowserReloadFeature;
    browserExecutionStatus: BrowserExecutionStatusFeature;
    browserSaveApp: BrowserSaveAppFeature;
  };
  /**
   * Each value is a union of ids, not a store: a `SurfaceStore` typed with that of
   * `browserNavigation` takes 'browser-back' but rejects 'browser-new-tab', which belongs to
   * `browserChrome`.
   */
  surfaces: {
    browserNavigation: 'browser-back' | 'browser-forward' | 'browser-reload';
    browserChrome:
      | 'browser-tab-new'
      | 'browser-incognito-indicator'
      | 'browser-new-tab'
      | 'browser-open-external';
  };
}
