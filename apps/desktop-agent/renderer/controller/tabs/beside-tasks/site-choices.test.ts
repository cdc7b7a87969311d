import { expect, test } from 'vitest';

import { saveSiteChoice, siteChoice } from './site-choices.ts';

/** Refuses a long text, as the host does. */
function preferencesWith(stored: string) {
  return {
    getUiPreference: () => stored,
    setUiPreference(_key: string, value: unknown) {
      if (String(value).length <= 100_000) stored = String(value);
    },
  };
}

test('a choice holds for its whole site and no other, also over a stored single flag', () => {
  const preferences = preferencesWith('true');
  saveSiteChoice(preferences, 'https://www.example.com/a', true);
  expect(siteChoice(preferences, 'https://example.com/b')).toBe(true);
  expect(siteChoice(preferences, 'https://example.org/')).toBeUndefined();
});

test('when the choices no longer fit, the oldest give way', () => {
  const sites = Array.from({ length: 4999 }, (_, index) => `s${String(index).padStart(6, '0')}.test`);
  const preferences = preferencesWith(JSON.stringify(Object.fromEntries(sites.map((site) => [site, true]))));
  saveSiteChoice(preferences, 'https://the-newest-of-them-all.test/', true);
  const chosen = ['the-newest-of-them-all.test', sites.at(-1), sites[0]];
  expect(chosen.map((site) => siteChoice(preferences, `https://${site}/`))).toEqual([true, true, undefined]);
});
