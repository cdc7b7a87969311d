import { expect, test } from 'vitest';
import { createBrowserPageSessionState } from './browser-page-session.ts';

test('an unfinished address goes with its tab: the next history page has the same id', () => {
  const browser = createBrowserPageSessionState();
  browser.resources.typedAddresses.set('history', 'half a wor');
  browser.forgetPage('history');
  expect(browser.resources.typedAddresses.get('history')).toBeUndefined();
});
