import type { Page } from 'playwright-core';

import { codedError } from '#shared/coded-error.ts';
import { shownPageUrl } from '#shared/web/page-context-url.ts';
import { type BrowserPageIdentity, isSameDocument } from './coordinator.ts';

/** The document that a turn may act on. When somebody else navigates the tab, the turn may not go on there. */
export interface BrowserTargetBinding {
  readonly page: Page;
  /** Fails unless the page still shows the bound document. */
  validate(): void;
  beginOperation(): void;
  /** Takes over where the turn's own operation left the page. */
  settle(): void;
  /** Checks that a page may still be read. Until something was done on it, a reload of the same address may. */
  validateCapture(): void;
  acceptCapture(identity: BrowserPageIdentity): void;
}

/** Fails when the page is gone or, fragments aside, no longer shows the expected address. */
export function requireBrowserTarget(page: Page | null | undefined, expectedUrl?: string | null): Page {
  if (!page || page.isClosed()) {
    const message = 'The requested browser tab is unavailable. Reopen it and retry your request.';
    throw codedError('BROWSER_TARGET_UNAVAILABLE', message, { retryable: true });
  }
  if (expectedUrl && !showsAddress(page, expectedUrl)) throw targetChanged();
  return page;
}

/** One that did not load shows no address. Only what is to be read there fails then. */
export const showsAddress = (page: Page, url: string): boolean =>
  hasFailedToLoad(page) || withoutFragment(shownPageUrl(page.url())) === withoutFragment(url);

export function createBrowserTargetBinding(
  tab: Page | null,
  options: { readonly expectedUrl?: string | null; readonly identify: (page: Page) => BrowserPageIdentity },
): BrowserTargetBinding {
  const page = requireBrowserTarget(tab, options.expectedUrl);
  const current = () => options.identify(page);
  let bound = current();
  let started = false;

  function validate(): void {
    requireBrowserTarget(page);
    if (!isSameDocument(bound, current())) throw targetChanged();
  }

  function validateCapture(): void {
    requireBrowserTarget(page);
    if (started || page.url() !== bound.url) validate();
  }

  return Object.freeze({
    page,
    validate,
    validateCapture,
    beginOperation() {
      validate();
      started = true;
    },
    settle() {
      bound = current();
    },
    acceptCapture(captured) {
      validateCapture();
      if (!isSameDocument(captured, current())) throw targetChanged();
      if (!started) bound = current();
    },
  } satisfies BrowserTargetBinding);
}

/** Whether the browser shows its own page on why there is none. */
export const hasFailedToLoad = (page: Page): boolean => page.url().startsWith('chrome-error:');

export const withoutFragment = (url: string): string => (URL.parse(url)?.href ?? url).replace(/#.*/s, '');

function targetChanged(): Error {
  const message = 'The requested browser tab has navigated. Review the page and retry your request.';
  return codedError('BROWSER_TARGET_CHANGED', message, { retryable: true });
}
