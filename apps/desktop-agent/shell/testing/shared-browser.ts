import { type Browser, type BrowserContext, chromium } from 'playwright-core';
import { findBrowser } from '../find-browser.mjs';

/** For a test that starts a browser of its own. */
export { findBrowser };

/** As long as the runner's own polls may take. The library gives up after half a minute, which a busy machine may need. */
const PATIENCE_MS = 60_000;

/**
 * Each context has a window of its own, and each window would load the list of suggestions under its address field: as
 * much work as a page of ours. The engine heeds only the last such switch, so what the library turns off is here too.
 */
const UNWANTED_FEATURES = [
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'SpareRendererForSitePerProcess',
  'AimEnabled',
  'AvoidCorsURLLoaderRestartOnRedirect',
  'AvoidUnnecessaryBeforeUnloadCheckSync',
  'DestroyProfileOnBrowserClose',
  'HttpsFirstBalancedModeAutoEnable',
  'HttpsUpgrades',
  'LensOverlay',
  'MediaRouter',
  'NetworkTimeServiceQuerying',
  'OptimizationHints',
  'PaintHolding',
  'PreconnectToSearch',
  'SuppressFullscreenFromUnfocusedView',
  'ThirdPartyStoragePartitioning',
];

let launched: Promise<Browser> | undefined;

/**
 * The one plain browser of this test worker, without a window and without our shell. It ends with the worker: tests
 * open contexts of their own in it and close those, never the browser.
 */
export function sharedBrowser(): Promise<Browser> {
  const args = ['--no-sandbox', `--disable-features=${UNWANTED_FEATURES}`];
  launched ??= chromium.launch({ executablePath: findBrowser(), args }).then(
    (browser) => waitLonger(browser).once('disconnected', forget),
    (error: unknown) => {
      forget();
      throw error;
    },
  );
  return launched;
}

/** Gives every page of the browser, also those to come, more time for each step. */
export function waitLonger(browser: Browser): Browser {
  const allow = (context: BrowserContext) => context.setDefaultTimeout(PATIENCE_MS);
  browser.contexts().forEach(allow);
  return browser.on('context', allow);
}

function forget(): void {
  launched = undefined;
}
