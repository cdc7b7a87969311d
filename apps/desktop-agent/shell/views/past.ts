import type { ViewHistory } from '../types/index.ts';
import { isFirstAddress, type LiveView } from './live-view.ts';

/**
 * The pages a view has been on. A view that moved began a new history in the engine; what lay before and after it is
 * kept here, and going there loads the page again.
 */
export interface Past {
  /** Also brings the view's state up to date. */
  read(): Promise<ViewHistory>;
  goTo(index: number): Promise<void>;
  /** Takes over a whole history whose current entry the engine has just loaded. */
  inherit(history: ViewHistory): Promise<void>;
}

export function createPast(live: () => LiveView): Past {
  let before: ViewHistory['entries'] = [];
  let after: ViewHistory['entries'] = [];

  async function readEngine() {
    const { entries, currentIndex } = await live().session.send('Page.getNavigationHistory');
    const first = isFirstAddress(entries[0]?.url ?? '') ? 1 : 0;
    const own = entries.slice(first);
    // The page has gone on from where it was taken over; nothing lies ahead of that but its own.
    if (own.length > 1) after = [];
    return { own, index: currentIndex - first };
  }

  async function read(): Promise<ViewHistory> {
    const { own, index } = await readEngine();
    const entries = [...before, ...own.map(({ url, title }) => ({ url, title })), ...after];
    const current = before.length + index;
    live().state.change({ canGoBack: current > 0, canGoForward: current < entries.length - 1 });
    return { entries, current };
  }

  async function goTo(index: number): Promise<void> {
    const { own } = await readEngine();
    const entry = own[index - before.length];
    if (entry) {
      await live().session.send('Page.navigateToHistoryEntry', { entryId: entry.id });
      return;
    }
    const { entries } = await read();
    const target = entries[index];
    if (!target) return;
    await live().view.load(target.url);
    await inherit({ entries, current: index });
  }

  async function inherit({ entries, current }: ViewHistory): Promise<void> {
    await live().session.send('Page.resetNavigationHistory');
    before = entries.slice(0, current);
    after = entries.slice(current + 1);
    await read();
    live().events.emit('history', undefined);
  }

  return Object.freeze({ read, goTo, inherit });
}
