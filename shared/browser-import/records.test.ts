import { expect, test } from 'vitest';

import {
  createBookmarkCollector,
  historyRecord,
  normalizeChromeHistoryLimit,
  timeOfVisit,
} from './records.ts';

test.each([
  [undefined, 120],
  ['many', 120],
  [10, 25],
  [99.9, 99],
  [1000, 250],
])('a wish for %j history entries reads %d', (wish, limit) => {
  expect(normalizeChromeHistoryLimit(wish)).toBe(limit);
});

test('bookmarks are gathered once each until there are enough', () => {
  const bookmarks = createBookmarkCollector(2);
  bookmarks.add('ftp://example.org/', 'No page');
  bookmarks.add('https://www.example.org/a', '  ', ['', 'Work', 'Tools']);
  bookmarks.add('https://www.example.org/a', 'Again');
  expect(bookmarks.full).toBe(false);
  bookmarks.add('http://www.www.example.org', ' B ');
  bookmarks.add('https://third.example/', 'Too many');
  expect(bookmarks.full).toBe(true);
  expect(bookmarks.items).toEqual([
    { title: 'example.org', url: 'https://www.example.org/a', domain: 'example.org', folder: 'Work / Tools' },
    { title: 'B', url: 'http://www.www.example.org', domain: 'www.example.org', folder: '' },
  ]);
});

test('what a browser noted of a visit may be missing or make no sense', () => {
  expect(historyRecord('https://a.example/', null, null, timeOfVisit(1e20))).toEqual({
    url: 'https://a.example/',
    title: '',
    domain: 'a.example',
    visitCount: 0,
    lastVisitedAt: null,
  });
  expect(historyRecord('about:blank', 'Blank', 3, null)).toBeNull();
});
