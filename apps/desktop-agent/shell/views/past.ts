import { errorMessage } from '#shared/coded-error.ts';
import { createEpoch } from '#shared/epoch.ts';
import { createSequence } from '#shared/sequence.ts';
import { BLANK_URL } from '#shared/tabs/addresses.ts';
import type { Answer } from '../engine/connection.ts';
import { ignoreGone } from '../engine/errors.ts';
import { answer } from '../pages/answer.in-page.ts';
import type { KeptState } from '../pages/kept-state.in-page.ts';
import { keptStateProgram, STATE_CHANNEL, WORLD } from '../pages/page-program.ts';
import type { HistoryEntry, ViewHistory } from '../types/index.ts';
import { isFirstAddress, type LiveView } from './live-view.ts';

/**
 * The pages a view has been on. A view that moved or came back began a new history in the engine; what lay before and
 * after it is kept here, and going there loads the page again.
 */
export interface Past {
  /** A page of what is kept here is being loaded again. */
  readonly isReturning: boolean;
  /** Reads the history, and brings the view's state up to date. */
  read(): Promise<ViewHistory>;
  /**
   * A document has been asked for: the history as it will be when that is there, if Back or Forward leads to it and it is
   * kept here.
   */
  setsOut(url: string): ViewHistory | undefined;
  /** Takes in a page that has just come. False while the engine doesn't have it as the current one. */
  arrive(page: Arrival): Promise<boolean>;
  /** The document tells what it keeps with an entry; null when it has just begun. */
  keep(state: KeptState | null): void;
  /** Settles as `ViewNavigation.goToEntry` does. */
  goTo(index: number): Promise<number | undefined>;
  /** So many pages on, or back, from where the last step leads. */
  goBy(step: number): Promise<number | undefined>;
  /** Takes over a whole history whose current entry is the page that the engine shows, or will load next. */
  inherit(history: ViewHistory): Promise<void>;
}

export interface Arrival {
  readonly url: string;
  readonly answersForm: boolean;
  /** It has an entry of its own, perhaps after one of the same address. */
  readonly isNew: boolean;
  /** A document has come with it, and no error page of the engine's. */
  readonly isDocument: boolean;
  /** What `setsOut` told of it. */
  readonly history?: ViewHistory | undefined;
}

interface EngineHistory {
  readonly own: readonly { readonly id: number; readonly url: string; readonly title: string }[];
  readonly index: number;
}

const MOST_TRIES = 40;
/** How long a page may take to tell what it keeps. A page that stands still tells nothing new. */
const ANSWER_LIMIT_MS = 2_000;

export function createPast(live: () => LiveView): Past {
  let before: ViewHistory['entries'] = [];
  let after: ViewHistory['entries'] = [];
  /** The current entry of an inherited history, until its page is there. */
  let awaited: HistoryEntry | undefined;
  const takeovers = createEpoch();
  let isReturning = false;
  /** The history as it will be when the page is there that is being loaded again. The next step counts from there. */
  let ahead: ViewHistory | undefined;
  const steps = createEpoch();
  /** Each step has to know where the one before leads. */
  const inOrder = createSequence();
  /** The engine's entries whose pages answer a form. */
  const answers = new Set<number>();
  /** What pages keep with the engine's entries, as far as these are their own. */
  const states = new Map<number, string | undefined>();
  /** What the present document has told of its places lately, and the one where it is. */
  let told = new Map<number, string | undefined>();
  let latest: KeptState | null = null;
  let presentId: number | undefined;
  /** The entry that is being loaded again. The next document at its address gets what the page had kept. */
  let returning: (Pick<HistoryEntry, 'url' | 'state'> & { stop(): void }) | undefined;

  /**
   * Asks the engine for the page's history, again while it can't answer. Between two documents of different
   * sites the engine has no page to answer for, on a busy machine for long.
   */
  async function askEngine(): Promise<Answer<'Page.getNavigationHistory'>> {
    for (let tries = 1; ; tries++) {
      try {
        return await live().session.send('Page.getNavigationHistory');
      } catch (failure) {
        if (!errorMessage(failure).includes('Not attached to an active page') || tries >= MOST_TRIES)
          throw failure;
      }
      await new Promise((resolve) => setTimeout(resolve, tries * 5));
    }
  }

  async function readEngine(): Promise<EngineHistory> {
    const isCurrent = takeovers.watch();
    const { entries, currentIndex } = await askEngine();
    // Another history was taken over meanwhile, and the engine has begun a new one.
    if (!isCurrent()) return readEngine();
    const firstUrl = entries[0]?.url ?? '';
    let first = isFirstAddress(firstUrl) || (awaited && firstUrl === BLANK_URL) ? 1 : 0;
    // Nobody wants to go back to a blank page that was only marked so that the view could be found.
    while (first < currentIndex && entries[first]?.url.startsWith(`${BLANK_URL}#`)) first++;
    const own = entries.slice(first);
    // The page has gone on from where it was taken over; nothing lies ahead of that but its own.
    if (own.length > 1) after = [];
    return { own, index: currentIndex - first };
  }

  const read = async () => update(await readEngine());

  function setsOut(url: string): ViewHistory | undefined {
    if (ahead?.entries[ahead.current]?.url !== url) ahead = undefined;
    return ahead;
  }

  async function arrive({ url, answersForm, isNew, isDocument, history }: Arrival): Promise<boolean> {
    const engine = await readEngine();
    const present = engine.own[engine.index];
    if (present?.url !== url || (isNew && present.id === presentId)) return false;
    if (returning?.url === url) states.set(present.id, returning.state);
    if (isDocument) {
      if (!states.has(present.id)) states.set(present.id, undefined);
      presentId = present.id;
      returning?.stop();
    }
    if (answersForm) answers.add(present.id);
    else answers.delete(present.id);
    if (history) await takeOver(history);
    else update(engine);
    return true;
  }

  function keep(kept: KeptState | null): void {
    latest = kept;
    if (!kept) {
      told = new Map();
      return;
    }
    if (kept.isNew) for (const place of told.keys()) if (place > kept.place) told.delete(place);
    told.set(kept.place, kept.state);
    settle(kept).catch(ignoreGone);
  }

  /**
   * Gives what a page keeps to the entry that it belongs to. The page tells a moment before the engine has
   * moved on in its history: on a busy machine a second or more.
   */
  async function settle(kept: KeptState): Promise<void> {
    for (let tries = 0; tries < 50 && latest === kept; tries++) {
      const engine = await readEngine();
      const present = engine.own[engine.index];
      if (latest !== kept) return;
      if (present?.url === kept.url && !(kept.isNew && present.id === presentId)) {
        const places = told;
        // A page that had gone on before the engine was asked has told of that by now, and its present entry is another.
        await live()
          .view.call(answer, [], { timeoutMs: ANSWER_LIMIT_MS })
          .catch(() => {});
        const hasNextDocument = told !== places;
        if (latest !== kept && !hasNextDocument) return;
        for (const [place, state] of places) {
          const entry = engine.own[engine.index + place - kept.place];
          if (entry) states.set(entry.id, state);
        }
        if (hasNextDocument) return;
        presentId = present.id;
        // Embedded documents have entries of their own among them, so what was told long ago has another distance.
        told = new Map();
        // The history may have been taken over by another since it was read.
        await read();
        return;
      }
      await new Promise((resolve) => setTimeout(resolve, 3 + tries * 3));
    }
  }

  function update(engine: EngineHistory): ViewHistory {
    const history = historyWith(engine);
    const { entries, current } = history;
    live().state.change({ history, canGoBack: current > 0, canGoForward: current < entries.length - 1 });
    return history;
  }

  function historyWith({ own, index }: EngineHistory): ViewHistory {
    let state: string | undefined;
    const described = own.map(({ id, url, title }) => {
      // An embedded document that went on has made an entry, too, in which the page itself is as before.
      if (states.has(id)) state = states.get(id);
      return { url, title, ...(answers.has(id) && { answersForm: true }), ...(state && { state }) };
    });
    const shown = own.length > 0 || !awaited ? described : [awaited];
    const entries = [...before, ...shown, ...after];
    const current = before.length + (own.length > 0 ? index : shown.length - 1);
    return { entries, current };
  }

  const goTo = (index: number) => go(() => index);
  const goBy = (step: number) => go((from) => from + step);

  async function go(placeFrom: (current: number) => number): Promise<number | undefined> {
    const { place, arrival } = await inOrder(() => begin(placeFrom));
    await arrival;
    return place;
  }

  /** Settles when the page has been asked for. */
  async function begin(
    placeFrom: (current: number) => number,
  ): Promise<{ place?: number; arrival?: Promise<void> }> {
    const isCurrent = takeovers.watch();
    const engine = await readEngine();
    // The page of the step before has come just now.
    if (!isCurrent()) return begin(placeFrom);
    // Not told to anybody: while a step is on its way the engine counts its page as the current one.
    const { entries, current } = ahead ?? historyWith(engine);
    const place = placeFrom(current);
    const target = entries[place];
    if (!target) return {};
    const own = engine.own[place - before.length];
    if (!own && target.answersForm) return { place };
    const isLatest = steps.begin();
    live().events.emit('stepping', place);
    isReturning = !own;
    ahead = own ? undefined : { entries, current: place };
    if (own) await live().session.send('Page.navigateToHistoryEntry', { entryId: own.id });
    else await returnState(target);
    return own ? {} : { arrival: loadAgain(target.url, engine.own[engine.index]?.id, isLatest) };
  }

  async function loadAgain(url: string, leftId: number | undefined, isLatest: () => boolean): Promise<void> {
    try {
      const result = await live().view.load(url);
      // Without a page of its own the view stays where it was.
      const hasPage = result.ok ? !result.download : result.description !== 'ERR_ABORTED';
      if (!hasPage || !isLatest()) return;
      if (result.ok && returning) {
        // It was only another place in the same document.
        live().frames.main.send(STATE_CHANNEL, returning.url, returning.state);
        returning.stop();
      }
      if (ahead) await untilLeft(leftId);
      if (ahead && isLatest()) await takeOver(ahead);
      live().events.emit('history', undefined);
    } finally {
      if (isLatest()) {
        isReturning = false;
        ahead = undefined;
      }
    }
  }

  /**
   * Waits until the engine has moved on from an entry. Another place in the same document may have the same address, and
   * the page is there a moment before the engine knows.
   */
  async function untilLeft(id: number | undefined): Promise<void> {
    for (let tries = 0; tries < MOST_TRIES; tries++) {
      const { own, index } = await readEngine();
      if (own[index]?.id !== id) return;
      await new Promise((resolve) => setTimeout(resolve, 3 + tries * 3));
    }
  }

  async function returnState({ url, state }: HistoryEntry): Promise<void> {
    returning?.stop();
    if (!state) return;
    const { session } = live();
    const source = keptStateProgram(url, state);
    const added = session.send('Page.addScriptToEvaluateOnNewDocument', { source, worldName: WORLD });
    returning = {
      url,
      state,
      stop() {
        returning = undefined;
        added
          .then(({ identifier }) => session.send('Page.removeScriptToEvaluateOnNewDocument', { identifier }))
          .catch(ignoreGone);
      },
    };
    await added;
  }

  async function inherit(history: ViewHistory): Promise<void> {
    ahead = undefined;
    const present = history.entries[history.current];
    const isBlank = ['', BLANK_URL].includes(live().state.current.url);
    await Promise.all([present && isBlank && returnState(present), takeOver(history)]);
    live().events.emit('history', undefined);
  }

  async function takeOver(history: ViewHistory): Promise<void> {
    const { entries, current } = history;
    takeovers.begin();
    // Another step may be on its way already.
    if (ahead === history) ahead = undefined;
    before = entries.slice(0, Math.max(0, current));
    after = entries.slice(current + 1);
    awaited = entries[current];
    await live().session.send('Page.resetNavigationHistory');
    await read();
  }

  return Object.freeze({
    get isReturning() {
      return isReturning;
    },
    read,
    setsOut,
    arrive,
    keep,
    goTo,
    goBy,
    inherit,
  });
}
