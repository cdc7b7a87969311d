import type { PendingFeature, PendingGlobal } from '../../pending.ts';
import type { BrowserFallbackFeature } from './browser-fallback.ts';
import type { BrowserPageSessionFeature } from './browser-page-session.ts';

/** Which document is shown: opening, activating and closing tabs, and loads that fail. */
export interface TabsPagesContract {
  features: {
    browserPageSession: BrowserPageSessionFeature;
    browserFallback: BrowserFallbackFeature;
    embeddedBrowserError: PendingFeature;
  };
  globals: {
    readonly OrvanBrowserPresentation: PendingGlobal;
    readonly OrvanBrowserSurface: PendingGlobal;
  };
}
