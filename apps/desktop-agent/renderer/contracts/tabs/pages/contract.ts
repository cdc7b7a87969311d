import type { BrowserFallbackFeature, EmbeddedBrowserErrorFeature } from './browser-fallback.ts';
import type { BrowserPageSessionFeature } from './browser-page-session.ts';
import type { BrowserPresentationGlobal, BrowserSurfaceGlobal } from './surface.ts';

/** Which document is shown: opening, activating and closing tabs, and loads that fail. */
export interface TabsPagesContract {
  features: {
    browserPageSession: BrowserPageSessionFeature;
    browserFallback: BrowserFallbackFeature;
    embeddedBrowserError: EmbeddedBrowserErrorFeature;
  };
  globals: {
    readonly OrvanBrowserPresentation: BrowserPresentationGlobal;
    readonly OrvanBrowserSurface: BrowserSurfaceGlobal;
  };
}
