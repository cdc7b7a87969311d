import { createEpoch } from '#shared/epoch.ts';
import type { HomeCard, HomeShortcut, HomeSuggestions } from '#shared/home/contract.ts';
import type { HomeSuggestionsLoader, HomeSuggestionsSources } from '../../contracts/home/quick-actions.ts';

const LONGEST_DELAY_MS = 60_000;

/** Loads the quick actions and shortcuts of Home, and tries again ever more rarely while they are missing. */
export function createHomeSuggestionsLoader(sources: HomeSuggestionsSources): HomeSuggestionsLoader {
  const { renderDefaultCards, renderShortcuts, recoverStorage, retryDelayMs = 5_000 } = sources;
  const refreshes = createEpoch();
  let cards: readonly HomeCard[] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;
  let retries = 0;
  let isDisposed = false;

  async function refresh({ preserveVisible = false, retry = false } = {}): Promise<void> {
    if (isDisposed) return;
    clearTimeout(timer);
    const isCurrent = refreshes.begin();
    if (!preserveVisible) {
      cards = [];
      renderDefaultCards(cards, { state: 'loading' });
      renderShortcuts(null);
    }
    const answer = await load(retry, isCurrent).catch(() => null);
    if (!isCurrent()) return;
    if (answer) show(answer);
    else {
      renderDefaultCards(cards, { state: 'unavailable' });
      retryLater();
    }
  }

  /** Loads the suggestions. Only a retry that the user asked for may lead to a question about secure storage. */
  async function load(retry: boolean, isCurrent: () => boolean): Promise<HomeSuggestions | null> {
    const answer = await sources.load({ retry });
    if (!answer?.ok) return null;
    const { configuration } = answer;
    if (!retry || configuration?.reason !== 'secure_storage' || !isCurrent()) return answer;
    return (await recoverStorage?.(configuration)) && isCurrent() ? load(retry, isCurrent) : answer;
  }

  function show({ configuration, ...answer }: HomeSuggestions): void {
    cards = answer.cards ?? [];
    renderShortcuts((answer.shortcuts ?? []).filter(isWebShortcut));
    renderDefaultCards(cards, configuration ?? { state: 'ready' });
    if (configuration?.state === 'loading') retryLater();
    else if (cards.length > 0) retries = 0;
    else if (!configuration) retryLater();
  }

  function retryLater(): void {
    const delay = Math.min(LONGEST_DELAY_MS, retryDelayMs * 2 ** Math.min(retries++, 4));
    timer = setTimeout(() => void refresh({ preserveVisible: true }), delay);
  }

  return Object.freeze({
    refresh,
    dispose() {
      isDisposed = true;
      refreshes.begin();
      clearTimeout(timer);
    },
  });
}

function isWebShortcut({ url }: HomeShortcut): boolean {
  const address = URL.parse(url);
  return address !== null && /^https?:$/.test(address.protocol) && !address.username && !address.password;
}
