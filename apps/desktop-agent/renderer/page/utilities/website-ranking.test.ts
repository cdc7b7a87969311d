import { expect, it } from 'vitest';
import { domainCompletion, type RankingRequest, rankWebsiteSuggestions } from './website-ranking.ts';

/**
 * Recency is counted from this moment, so the results don't depend on the day of the run. The
 * visit at 11:00 is one hour old and earns 140 - 20 * log2(2) = 120 points.
 */
const now = Date.parse('2026-03-01T12:00:00Z');
const visited = (url: string, more = {}) => ({ source: 'history' as const, url, ...more });
const tab = (url: string, title = '') => ({ source: 'open tab' as const, pageId: url, url, title });
const searchSuggestion = { source: 'search', url: 'https://search.example/' } as const;

// In the first case the host that begins with "tide" gets 2000, the word in "The tides" 950, the
// inside of "Yuletide" 600 and the path 350. The last candidate gets 0 and is left out.
it.each<[string, RankingRequest, string[]]>([
  [
    'a host that begins with the text comes before the search, weaker matches after it',
    {
      query: 'Tide',
      searchSuggestion,
      candidates: [
        visited('https://a.example/tide'),
        visited('https://b.example/', { title: 'Yuletide' }),
        visited('https://c.example/', { title: 'The tides' }),
        visited('https://www.tides.example/'),
        visited('https://other.example/'),
      ],
    },
    [
      'history www.tides.example/',
      'search search.example/',
      'history c.example/',
      'history b.example/',
      'history a.example/tide',
    ],
  ],
  [
    'without a sure match the search comes first',
    { query: 'tide', searchSuggestion, candidates: [visited('https://a.example/', { title: 'Tide' })] },
    ['search search.example/', 'history a.example/'],
  ],
  [
    'words in another order find a page, too',
    {
      query: 'tide high',
      searchSuggestion,
      candidates: [visited('https://a.example/', { title: 'High tide' }), visited('https://b.example/tide')],
    },
    ['search search.example/', 'history a.example/'],
  ],
  [
    'a title is found without the marks on its letters, and a host is another one without them',
    {
      query: 'grosser käse',
      searchSuggestion,
      candidates: [visited('https://a.example/', { title: 'Großer Kase' }), visited('https://kase.example/')],
    },
    ['search search.example/', 'history a.example/'],
  ],
  [
    'the tab at the typed address stands for the address and for its visits',
    {
      query: 'a.example/x',
      directSuggestion: { source: 'direct', url: 'https://a.example/x' },
      candidates: [visited('https://a.example/x'), tab('https://a.example/x')],
    },
    ['open tab a.example/x'],
  ],
  [
    'a file of this computer is offered alone',
    { query: '/a/b.html', directSuggestion: { source: 'direct', url: 'file:///a/b.html' } },
    ['direct file:///a/b.html'],
  ],
  [
    'a sign-in page falls behind, and the end of a sign-in is never offered',
    {
      query: 'a.ex',
      candidates: [
        visited('https://a.example/Login', { visitCount: 99 }),
        visited('https://a.example/oauth/done'),
        visited('https://a.example/logins'),
      ],
    },
    ['history a.example/logins', 'history a.example/Login'],
  ],
  [
    'a page known with and without tracking is offered once, without',
    {
      query: 'a.ex',
      candidates: [
        visited('https://a.example/?id=1&UTM_source=x', { visitCount: 9 }),
        visited('https://a.example/?id=1'),
      ],
    },
    ['history a.example/?id=1'],
  ],
  [
    'one host has three rows at most, by visits and recency',
    {
      query: 'a.ex',
      candidates: [
        visited('https://a.example/1'),
        visited('https://a.example/2', { visitCount: 2 }),
        visited('https://a.example/3', { lastVisitedAt: '2026-03-01T11:00:00Z' }),
        visited('https://a.example/4', { visitCount: 1, lastVisitedAt: 'never' }),
      ],
    },
    ['history a.example/3', 'history a.example/2', 'history a.example/4'],
  ],
])('%s', (_what, request, expected) => {
  // The fixed time is spread last, so that it holds for every request.
  const rows = rankWebsiteSuggestions({ ...request, now });
  expect(rows.map(({ source, url }) => `${source} ${url.replace('https://', '')}`)).toEqual(expected);
});

// The second row lacks certainty, the third has nothing left to complete, and the fourth stands
// inside the host instead of at its beginning.
it.each([
  ['Ti', true, 'tides.example'],
  ['ti', false, ''],
  ['tides.example', true, ''],
  ['des', true, ''],
])('completes "%s" (sure: %s) to "%s"', (typed, highConfidenceNavigation, host) => {
  expect(domainCompletion(typed, { url: 'https://www.tides.example/x', highConfidenceNavigation })).toBe(
    host,
  );
});
