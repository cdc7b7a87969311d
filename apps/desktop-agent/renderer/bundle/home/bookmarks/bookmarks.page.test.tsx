import { render } from 'preact';
import { act } from 'preact/test-utils';
import { expect, test, vi } from 'vitest';

import { BookmarksPanel, bookmarks } from './bookmarks-panel.tsx';

test('what is typed right after a page is bookmarked becomes its name, and leaves its address alone', async () => {
  const place = document.createElement('main');
  document.body.replaceChildren(place);
  vi.stubGlobal('OrvanApi', { json: async () => ({ bookmarks: [] }) });
  await act(() => render(<BookmarksPanel />, place));
  await act(() => bookmarks.openForPage({ title: 'Letter', url: 'https://letter.example/' }));
  await expect.poll(() => document.activeElement?.id).toBe('bookmark-add-title');
  const { selectionStart, selectionEnd } = document.activeElement as HTMLInputElement;
  expect([selectionStart, selectionEnd]).toEqual([0, 'Letter'.length]);
  await act(() => render(null, place));
});

test('a page that is a bookmark already keeps the name that it was given', async () => {
  const place = document.createElement('main');
  document.body.replaceChildren(place);
  const url = 'https://letter.example/';
  vi.stubGlobal('OrvanApi', {
    json: async () => ({ bookmarks: [{ id: 'a', title: 'From Mum', url, domain: '', folder: '' }] }),
  });
  await act(() => render(<BookmarksPanel />, place));
  await bookmarks.refreshBookmarks();
  await act(() => bookmarks.openForPage({ title: 'Letter', url }));
  expect(place.querySelector<HTMLInputElement>('#bookmark-add-title')?.value).toBe('From Mum');
  await act(() => render(null, place));
});
