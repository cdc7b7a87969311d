import { expect, test } from 'vitest';
import type { PageListEntry } from '#shared/tabs/pages.ts';
import { createBrowserPageSessionState } from './browser-page-session.ts';

test('an unfinished address outlasts the page that draws the box, unless it is private or secret', () => {
  const { patch, resources } = createBrowserPageSessionState();
  patch({ openBrowserPageState: [{ id: 'private', incognito: true } as PageListEntry] });
  resources.typedAddresses.set('private', 'nobody kno');
  resources.typedAddresses.set('secret', 'https://bob:hunter22@example.com');
  resources.typedAddresses.set('given up', 'x');
  resources.typedAddresses.set('news', 'half a wor');
  resources.typedAddresses.delete('given up');
  expect([...createBrowserPageSessionState().resources.typedAddresses]).toEqual([['news', 'half a wor']]);
});

test('an unfinished address comes back with its tab after a start, and not once it was given up', () => {
  const { typedAddresses } = createBrowserPageSessionState().resources;
  const back = [{ id: 'tab', typedAddress: 'half a wor' } as PageListEntry];
  typedAddresses.bringBack(back);
  expect(typedAddresses.get('tab')).toBe('half a wor');
  typedAddresses.delete('tab');
  typedAddresses.bringBack(back);
  expect(typedAddresses.has('tab')).toBe(false);
});

test('an unfinished address goes with its tab: the next history page has the same id', () => {
  const browser = createBrowserPageSessionState();
  browser.resources.typedAddresses.set('history', 'half a wor');
  browser.forgetPage('history');
  expect(browser.resources.typedAddresses.get('history')).toBeUndefined();
});
