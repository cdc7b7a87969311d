import { afterEach, expect, test, vi } from 'vitest';
import type { HomeSuggestions } from '#shared/home/contract.ts';
import { createHomeCards } from './quick-actions.tsx';
import { createHomeSuggestionsLoader } from './suggestions-loader.ts';

afterEach(() => {
  vi.useRealTimers();
});

function openQuickActions(load: () => Promise<HomeSuggestions | null>, recoverStorage = async () => false) {
  const root = document.createElement('div');
  const cards = createHomeCards(root);
  const renderShortcuts = vi.fn();
  const loader = createHomeSuggestionsLoader({
    load,
    recoverStorage,
    renderShortcuts,
    renderDefaultCards: (given, configuration) =>
      cards.render(
        given.map((card) => ({ ...card, launchAttributes: {} })),
        configuration,
      ),
  });
  return { root, cards, loader, renderShortcuts };
}

const READY: HomeSuggestions = {
  ok: true,
  cards: [{ id: 'music', title: 'Play music' }],
  shortcuts: [{ url: 'https://a.example/' }, { url: 'https://me@b.example/' }, { url: 'javascript:1' }],
};

test('failed loads are retried ever more rarely, and the cards that were shown stay', async () => {
  vi.useFakeTimers({ now: 0 });
  const seconds: number[] = [];
  const { root, loader, renderShortcuts } = openQuickActions(async () =>
    seconds.push(Date.now() / 1000) === 1 ? READY : null,
  );
  await loader.refresh();
  expect(renderShortcuts).toHaveBeenLastCalledWith([{ url: 'https://a.example/' }]);
  await loader.refresh({ preserveVisible: true });
  await vi.advanceTimersByTimeAsync(200_000);
  expect(seconds).toEqual([0, 0, 5, 15, 35, 75, 135, 195]);
  expect(root.textContent).toContain('Play music');
  loader.dispose();
  expect(vi.getTimerCount()).toBe(0);
});

test('only a retry asks about secure storage, and a card pressed twice runs once', async () => {
  let isLocked = true;
  const { root, cards, loader } = openQuickActions(
    async () =>
      isLocked ? { ok: true, configuration: { state: 'unavailable', reason: 'secure_storage' } } : READY,
    async () => {
      isLocked = false;
      return true;
    },
  );
  await loader.refresh();
  expect(root.textContent).toContain('Secure storage access wasn’t completed.');
  await loader.refresh({ retry: true });

  const onLaunch = vi.fn(() => new Promise(() => {}));
  cards.configure({ onLaunch });
  root.querySelector('button')?.click();
  root.querySelector('button')?.click();
  expect(onLaunch).toHaveBeenCalledOnce();
});
