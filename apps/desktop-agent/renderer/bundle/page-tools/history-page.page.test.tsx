import { render } from 'preact';
import { expect, onTestFinished, test, vi } from 'vitest';

import { HistoryPage } from './history-page.tsx';
import { browserLibrary } from './library.tsx';

test('whoever opens the history types at once, and finds a page by its words in any order', async () => {
  const visits = ['Vault open', 'Vault closed'].map((title) => ({
    title,
    url: `https://a.example/${title.length}`,
    lastVisitedAt: '2030-01-01T00:00:00Z',
  }));
  vi.stubGlobal('orvanBrowser', { getHistory: async () => ({ entries: visits }) });
  HTMLDialogElement.prototype.close ??= () => {};
  browserLibrary.activate('history');
  render(<HistoryPage />, document.body);
  onTestFinished(() => {
    render(null, document.body);
    vi.unstubAllGlobals();
  });
  const found = () => [...document.querySelectorAll('li b')].map(({ textContent }) => textContent);
  await expect.poll(found).toEqual(['Vault open', 'Vault closed']);

  const field = document.activeElement as HTMLInputElement;
  field.value = 'open vault';
  field.dispatchEvent(new Event('input'));
  await expect.poll(found).toEqual(['Vault open']);
});
