import { expect, test } from 'vitest';
import { tabIcons } from './tab-views.ts';

test('only the site itself is asked for the icon of a tab, and nobody for that of a local file or a private tab', () => {
  const sources = {
    savedAppIconUrl: ({ domain }: { domain: string }) => `own ${domain}`,
  } as Parameters<typeof tabIcons>[0];
  const none = { iconUrl: '', fallbackIconUrl: '', secondaryFallbackIconUrl: '' };
  expect(tabIcons(sources, { url: 'file:///home/me/My%20taxes.html' })).toEqual(none);
  expect(tabIcons(sources, { url: 'https://a.example/', incognito: true })).toEqual(none);
  expect(tabIcons(sources, { url: 'https://a.example/' })).toEqual({
    ...none,
    fallbackIconUrl: 'own a.example',
  });
});
