import { expect, onTestFinished, test, vi } from 'vitest';

import { knownMachineUrl } from './address-rows.ts';

test('a path on a machine where the person has been is an address, and other words with a slash are none', async () => {
  const visited = ['http://wiki/start', 'https://wiki.example/', 'http://other/?from=://or/'];
  const getAddressSuggestions = async (query: string) => ({
    suggestions: visited.filter((url) => url.includes(query)).map((url) => ({ url })),
  });
  vi.stubGlobal('window', { orvanBrowser: { getAddressSuggestions } });
  onTestFinished(() => void vi.unstubAllGlobals());

  const open = (typed: string, incognito = false) => knownMachineUrl(typed, { incognito });
  expect(await open('Wiki/team/plan?week=2')).toBe('http://wiki/team/plan?week=2');
  expect(await open('and/or')).toBe('');
  expect(await open('other/or')).toBe('http://other/or');
  expect(await open('or/other')).toBe('');
  expect(await open('wiki/team plan')).toBe('');
  expect(await open('wiki/team', true)).toBe('');
});
