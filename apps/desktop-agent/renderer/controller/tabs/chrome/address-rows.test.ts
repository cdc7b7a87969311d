import { expect, onTestFinished, test, vi } from 'vitest';
import type { WebsiteSource } from '../../../contracts/core/orvan-dialog.ts';
import type { PageParts } from '../../page-parts.ts';
import {
  begunSite,
  createAddressSuggester,
  knownMachineUrl,
  suggestionRow,
  withActionRows,
} from './address-rows.ts';

test('a machine where the person has been and a path on it are addresses, and other words are none', async () => {
  const visited = [
    'http://wiki/start',
    'https://wiki.example/',
    'http://other/?from=://or/',
    'http://nas:5000/photos',
  ];
  const getAddressSuggestions = async (query: string) => ({
    suggestions: visited.filter((url) => url.includes(query)).map((url) => ({ url })),
  });
  vi.stubGlobal('window', { orvanBrowser: { getAddressSuggestions } });
  onTestFinished(() => void vi.unstubAllGlobals());

  const open = (typed: string, incognito = false) => knownMachineUrl(typed, { incognito });
  expect(await open('Wiki/team/plan?week=2')).toBe('http://wiki/team/plan?week=2');
  expect(await open('wiki')).toBe('http://wiki/');
  expect(await open('NAS')).toBe('http://nas:5000/');
  expect(await open('wik')).toBe('');
  expect(await open('or')).toBe('');
  expect(await open('and/or')).toBe('');
  expect(await open('other/or')).toBe('http://other/or');
  expect(await open('or/other')).toBe('');
  expect(await open('wiki/team plan')).toBe('');
  expect(await open('wiki/team', true)).toBe('');
});

test.each([
  ['https://nas.local:5001/photos', 'https://nas.local:5001'],
  ['http://nas.local:5000/', 'http://nas.local:5000'],
  ['https://nas.local/photos', 'https://nas.local'],
])('the beginning of the host of %s is completed to %s', (url, site) => {
  const known = suggestionRow({ source: 'history', url, highConfidenceNavigation: true });
  expect(begunSite('na', [known])?.url).toBe(site);
});

test.each([
  { typed: 'myserver/wiki', isKnown: false, offered: ['search', 'http://myserver/wiki'] },
  { typed: 'myserver/wiki', isKnown: true, offered: ['http://myserver/wiki', 'search'] },
  { typed: '12/24', isKnown: false, offered: ['search'] },
  { typed: 'myserver/wiki plan', isKnown: false, offered: ['search'] },
])('beside the search, $typed can be opened as a page of a machine (known: $isKnown)', (given) => {
  const row = (source: WebsiteSource, url: string) =>
    suggestionRow({ source, url, highConfidenceNavigation: false });
  const known = given.isKnown ? [row('direct', 'http://myserver/wiki')] : [];
  const rows = withActionRows([...known, row('search', 'https://search.example/')], given.typed);
  const offered = rows.filter(({ source }) => ['search', 'direct'].includes(source));
  expect(offered.map(({ source, url }) => (source === 'search' ? source : url))).toEqual(given.offered);
});

test.each<[WebsiteSource, string, string]>([
  ['direct', 'file:///~/x.html', 'Open ~/x.html'],
  ['direct', 'file:///home/%E6%97%A5%E6%9C%AC/100%25.html', 'Open file:///home/日本/100%25.html'],
  ['open tab', 'file:///home/%E6%97%A5%E6%9C%AC/100%25.html', '/home/日本/100%25.html'],
  ['direct', 'https://xn--mnchen-3ya.de/%C3%BC', 'Open https://xn--mnchen-3ya.de/%C3%BC'],
  ['history', 'https://xn--mnchen-3ya.de/%C3%BC', 'xn--mnchen-3ya.de/ü'],
])('the row of a %s for %s says "%s"', (source, url, detail) => {
  expect(suggestionRow({ source, url, highConfidenceNavigation: true }).detail).toBe(detail);
});

test('while a recording runs, the address of another open tab leads there in the recorded page', async () => {
  vi.stubGlobal('window', { OrvanSiteUrlConfig: { load: async () => {} } });
  onTestFinished(() => void vi.unstubAllGlobals());
  const url = 'https://shop.example/cart';
  const open = { id: 'other', url, title: 'Cart', incognito: false };
  const firstRow = async (workflowRecordingActive: boolean) => {
    const suggest = createAddressSuggester({
      stores: {
        browser: { snapshot: () => ({ openBrowserPageState: [open], activeBrowserIncognito: false }) },
      },
      chromeSources: {
        getBrowserDestinationIdentity: () => '',
        getSavedAppsState: () => [],
        getImportedBookmarksState: () => [],
        getImportedRecentSitesState: () => [],
      },
      recording: { getRecordingState: () => ({ workflowRecordingActive }) },
    } as unknown as PageParts);
    return (await suggest(url))[0];
  };
  expect(await firstRow(false)).toMatchObject({ source: 'open tab', url });
  expect(await firstRow(true)).toMatchObject({ source: 'direct', url });
});
