import { expect, test } from 'vitest';
import { tabIcons } from './tab-views.ts';

test('nobody outside is asked for the icon of a local file or a private tab', () => {
  const sources = {
    savedAppIconUrl: ({ domain }: { domain: string }) => `own ${domain}`,
    savedAppFallbackIconUrl: ({ domain }: { domain: string }) => `public ${domain}`,
  } as Parameters<typeof tabIcons>[0];
  const none = { iconUrl: '', fallbackIconUrl: '', secondaryFallbackIconUrl: '' };
  expect(tabIcons(sources, { url: 'file:///home/me/My%20taxes.html' })).toEqual(none);
  expect(tabIcons(sources, { url: 'https://a.example/', incognito: true })).toEqual(none);
  expect(tabIcons(sources, { url: 'https://a.example/' }).fallbackIconUrl).toBe('own a.example');
});
