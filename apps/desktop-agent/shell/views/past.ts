import { BLANK_URL } from '#shared/tabs/addresses.ts';
import type { HistoryEntry, ViewHistory } from '../types/index.ts';
import { isFirstAddress, type LiveView } from './live-view.ts';

/**
 * The pages a view has been on. A view that moved or came back began a new history in the engine; what lay before and
 * after it is kept here, and going there loads the page again.
 */
export interface Past {
  /** A page of what is kept here is being loaded again. */
  readonly isReturning: boolean;
  /** Also brings the view's state up to date. */
  read(): Promise<ViewHistory>;
  /** The same for a page that has just come. False while the engine doesn't have it as the current one. */
  arrive(page: Arrival): Promise<boolean>;
  goTo(index: number): Promise<boolean>;
  /** Takes over a whole history whose current entry is the page that the engine shows, or will load next. */
  inherit(history: ViewHistory): Promise<void>;
}

export interface Arrival {
  readonly url: string;
  readonly answersForm: boolean;
  /** It has an entry of its own, perhaps after one of the same address. */
  readonly isNew: boolean;
}

export function createPast(live: () => LiveView): Past {
  let before: ViewHistory['entries'] = [];
  let after: ViewHistory['entries'] = [];
  /** The current entry of an inherited history, until its page is there. */
  let awaited: HistoryEntry | undefined;
  let isReturning = false;
  /** The engine's entries whose pages answer a form. */
  const answers = new Set<number>();
  let presentId: number | undefined;

  async function readEngine() {
    const { entries, currentIndex } = await live().session.send('Page.getNavigationHistory');
    const firstUrl = entries[0]?.url ?? '';
    const first = isFirstAddress(firstUrl) || (awaited && firstUrl === BLANK_URL) ? 1 : 0;
    const own = entries.slice(first);
    // The page has gone on from where it was taken over; nothing lies ahead of that but its own.
    if (own.length > 1) after = [];
    return { own, index: currentIndex - first };
  }

  const read = async () => update(await readEngine());

  async function arrive({ url, answersForm, isNew }: Arrival): Promise<boolean> {
    const engine = await readEngine();
    const present = engine.own[engine.index];
    if (present?.url !== url || (isNew && present.id === presentId)) return false;
    presentId = present.id;
    if (answersForm) answers.add(present.id);
    else answers.delete(present.id);
    update(engine);
    return true;
  }

  function update({ own, index }: Awaited<ReturnType<typeof readEngine>>): ViewHistory {
    const described = own.map(({ id, url, title }) => ({
      ...{ url, title },
      ...(answers.has(id) && { answersForm: true }),
    }));
    const shown = own.length > 0 || !awaited ? described : [awaited];
    const entries = [...before, ...shown, ...after];
    const current = before.length + (own.length > 0 ? index : shown.length - 1);
    const history = { entries, current };
    live().state.change({ history, canGoBack: current > 0, canGoForward: current < entries.length - 1 });
    return history;
  }

  async function goTo(index: number): Promise<boolean> {
    const { own } = await readEngine();
    const entry = own[index - before.length];
    if (entry) {
      await live().session.send('Page.navigateToHistoryEntry', { entryId: entry.id });
      return true;
    }
    const { entries } = await read();
    const target = entries[index];
    if (!target) return true;
    if (target.answersForm) return false;
    isReturning = true;
    await live()
      .view.load(target.url)
      .finally(() => (isReturning = false));
    await inherit({ entries, current: index });
    return true;
  }

  async function inherit({ entries, current }: ViewHistory): Promise<void> {
    before = entries.slice(0, Math.max(0, current));
    after = entries.slice(current + 1);
    awaited = entries[current];
    await live().session.send('Page.resetNavigationHistory');
    await read();
    live().events.emit('history', undefined);
  }

  return Object.freeze({
    get isReturning() {
      return isReturning;
    },
    read,
    arrive,
    goTo,
    inherit,
  });
}
