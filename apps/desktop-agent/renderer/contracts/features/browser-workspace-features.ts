/*
 * Ties the names of the browser's interface features to their types, as a declaration that leaves
 * nothing at run time. The page session, the fallback and the execution status have interfaces of
 * their own; the other keys share `PendingFeature`.
 */
import type { BrowserExecutionStatusFeature } from './browser-execution-status.ts';
import type { BrowserFallbackFeature } from './browser-fallback.ts';
import type { BrowserPageSessionFeature } from './browser-page-session.ts';
import type { PendingFeature } from './pending-feature.ts';

/** The browser as the user sees it: tabs, toolbar, address box, libraries and link routing. */
export interface BrowserWorkspaceFeatures {
  browserTabs: PendingFeature;
  /**
   * A key of its own beside `browserTabs`: by the rule in `FeatureGlobalName` the two become
   * `OrvanBrowserTabs` and `OrvanBrowserTabsFeature`, so neither may be renamed to the other.
   */
  browserTabsFeature: PendingFeature;
  minimizedTabs: PendingFeature;
  browserNavigation: PendingFeature;
  addressSuggestions: PendingFeature;
  addressSuggestionsFeature: PendingFeature;
  browserPageSession: BrowserPageSessionFeature;
  browserPageIdentity: PendingFeature;
  browserActionMenu: PendingFeature;
  browserActionMenuMounts: PendingFeature;
  browserMoreMenuState: PendingFeature;
  browserOverlay: PendingFeature;
  /**
   * A card needs at least `kind` and `title`; members that its interface does not name arrive as
   * `unknown` and must be narrowed before use.
   */
  browserFallback: BrowserFallbackFeature;
  embeddedBrowserError: PendingFeature;
  browserExecutionStatus: BrowserExecutionStatusFeature;
  browserNotifications: PendingFeature;
  browserDownloads: PendingFeature;
  browserLibrary: PendingFeature;
  browsingInsights: PendingFeature;
  browserSaveApp: PendingFeature;
  browserCast: PendingFeature;
  browserCastPanel: PendingFeature;
  browserAskControl: PendingFeature;
  browserAutoBrowseControl: PendingFeature;
  shellLinkRouting: PendingFeature;
  delegatedLaunch: PendingFeature;
  internalDocumentActions: PendingFeature;
}
