import { render } from 'preact';
import { expect, onTestFinished, test, vi } from 'vitest';

import { HistoryPage } from './history-page.tsx';
import { browserLibrary } from './library.tsx';

function openHistory(entries: readonly object[]): void {
  vi.stubGlobal('orvanBrowser', { getHistory: async () => ({ entries }) });
  HTMLDialogElement.prototype.close ??= () => {};
  browserLibrary.activate('history');
  render(<HistoryPage />, document.body);
  onTestFinished(() => {
    render(null, document.body);
    vi.unstubAllGlobals();
  });
}

test('whoever opens the history types at once, and finds a page by its words in any order', async () => {
  const visits = ['Vault open', 'Vault closed'].map((title) => ({
    title,
    url: `https://a.example/${title.length}`,
    lastVisitedAt: '2030-01-01T00:00:00Z',
  }));
  openHistory(visits);
  const found = () => [...document.querySelectorAll('li b')].map(({ textContent }) => textContent);
  await expect.poll(found).toEqual(['Vault open', 'Vault closed']);

  const field = document.activeElement as HTMLInputElement;
  field.value = 'open vault';
  field.dispatchEvent(new Event('input'));
  await expect.poll(found).toEqual(['Vault open']);
});

test('more from a site is nothing of one whose name ends alike or whose address names it', async () => {
  const visits = ['https://box.example/a', 'https://dropbox.example/b', 'https://c.example/?to=box.example'];
  openHistory(visits.map((url) => ({ title: url, url, lastVisitedAt: '2030-01-01T00:00:00Z' })));
  const found = () => [...document.querySelectorAll('li b')].map(({ textContent }) => textContent);
  await expect.poll(found).toHaveLength(3);

  document.querySelector<HTMLElement>('li [aria-haspopup]')?.click();
  const item = () =>
    [...document.querySelectorAll<HTMLElement>('[role="menuitem"]')].find((one) =>
      one.textContent.startsWith('More from'),
    );
  await expect.poll(item).toBeDefined();
  item()?.click();
  await expect.poll(found).toEqual(['https://box.example/a']);
});

test('thousands of visits are drawn as the person comes near them', async () => {
  const visits = Array.from({ length: 1000 }, (_, number) => ({
    title: `Visit ${number}`,
    url: `https://${number % 2 ? 'a' : 'b'}.example/${number}`,
    lastVisitedAt: '2030-01-01T00:00:00Z',
  }));
  let comeNear = () => {};
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      constructor(report: (seen: object[]) => void) {
        comeNear = () => report([{ isIntersecting: true }]);
      }
      observe() {}
      disconnect() {}
    },
  );
  openHistory(visits);
  const rows = () => document.querySelectorAll('li').length;
  await expect.poll(rows).toBeGreaterThan(50);
  const first = rows();
  expect(first).toBeLessThan(500);

  await vi.waitFor(() => {
    comeNear();
    expect(rows()).toBe(1000);
  });
});

test('a tab that is closed in front of the list of closed tabs comes into it', async () => {
  const entries: object[] = [];
  let tellPages = () => {};
  openHistory([]);
  Object.assign(window.orvanBrowser ?? {}, {
    getRecentlyClosed: async () => ({ entries: [...entries] }),
    onPages: (listener: () => void) => {
      tellPages = listener;
      return () => {};
    },
  });
  const button = [...document.querySelectorAll('button')].find(
    (one) => one.textContent === 'Recently closed',
  );
  button?.click();
  await expect.poll(() => document.body.textContent).toContain('No recently closed tabs.');

  entries.push({ index: 0, url: 'https://a.example/', title: 'Vault' });
  tellPages();
  await expect.poll(() => document.querySelector('li b')?.textContent).toBe('Vault');
});
