import { expect, test, vi } from 'vitest';

import type { PageParts } from '../../page-parts.ts';
import { createSignIn } from './sign-in.ts';

test('a sign-in that is over before its tab is known leads back to where it began', async () => {
  const resources = {
    browserLinkReturnTasks: new Map<string, string>(),
    browserLinkReturnPages: new Map<string, string>(),
    openingSignIns: new Set<Promise<unknown>>(),
  };
  const browserState = { activeBrowserViewId: 'app' };
  const openExistingBrowserPage = vi.fn();
  const closeOpenBrowserPage = vi.fn();
  const page = {
    stores: { browser: { resources, snapshot: () => browserState, listedPage: () => ({}) } },
    browserEvents: { tell: () => {} },
    browser: { openExistingBrowserPage, closeOpenBrowserPage },
  } as unknown as PageParts;
  const { promise: opening, resolve: open } = Promise.withResolvers<void>();
  resources.openingSignIns.add(opening);

  const { completeOAuthCallback } = createSignIn(page);
  const tab = {
    id: 'sign-in',
    loadState: { navigation: 1, phase: 'ready', recoveryRequired: false },
  } as const;
  const ended = completeOAuthCallback({ ok: true, provider: 'connected_provider' }, tab);
  await new Promise((resolve) => setTimeout(resolve));
  expect(closeOpenBrowserPage).not.toHaveBeenCalled();
  resources.browserLinkReturnPages.set('sign-in', 'app');
  browserState.activeBrowserViewId = 'sign-in';
  open();
  await ended;
  expect(openExistingBrowserPage.mock.calls).toEqual([['app']]);
  expect(closeOpenBrowserPage).toHaveBeenCalledWith('sign-in');
});
