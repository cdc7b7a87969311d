import { type Browser, chromium } from 'playwright-core';
import { findBrowser } from '../find-browser.mjs';

let launched: Promise<Browser> | undefined;

/**
 * The one plain browser of this test worker, without a window and without our shell. It ends with the worker: tests
 * open contexts of their own in it and close those, never the browser.
 */
export function sharedBrowser(): Promise<Browser> {
  launched ??= chromium.launch({ executablePath: findBrowser(), args: ['--no-sandbox'] }).then(
    (browser) => browser.once('disconnected', forget),
    (error: unknown) => {
      forget();
      throw error;
    },
  );
  return launched;
}

function forget(): void {
  launched = undefined;
}
