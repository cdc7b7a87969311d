import { type Browser, type BrowserContext, chromium } from 'playwright-core';
import { findBrowser } from '../find-browser.mjs';

/** For a test that starts a browser of its own. */
export { findBrowser };

/** As long as the runner's own polls may take. The library gives up after half a minute, which a busy machine may need. */
const PATIENCE_MS = 60_000;

let launched: Promise<Browser> | undefined;

/**
 * The one plain browser of this test worker, without a window and without our shell. It ends with the worker: tests
 * open contexts of their own in it and close those, never the browser.
 */
export function sharedBrowser(): Promise<Browser> {
  launched ??= chromium.launch({ executablePath: findBrowser(), args: ['--no-sandbox'] }).then(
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
