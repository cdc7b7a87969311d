import { BLANK_URL } from '#shared/tabs/addresses.ts';
import { ignoreGone } from '../engine/errors.ts';
import type { LoadFailure, LoadOptions, LoadResult, ViewNavigation, ViewState } from '../types/index.ts';
import { callUntil } from './first-calls.ts';
import type { LiveView } from './live-view.ts';
import { readSessionStorage, returnSessionStorage } from './session-storage.ts';

/**
 * The number of an aborted load, and how long to wait for another. The engine answers a failed load with the
 * failure's name, and the window tells its number a little later. Only an address that is refused at once is
 * never told of.
 */
const ABORTED = { code: -3, toldWithinMs: 300 };
const OTHER_FAILURE = { code: -2, toldWithinMs: 10_000 };

export function createNavigation(live: LiveView): ViewNavigation {
  async function load(url: string, options: LoadOptions = {}): Promise<LoadResult> {
    const ends = watchEnds(live);
    live.gate.expect(url);
    try {
      const { errorText, isDownload, loaderId } = await live.session.send('Page.navigate', {
        url,
        ...(options.referrer !== undefined && { referrer: options.referrer }),
      });
      if (isDownload) return { ok: true, download: true };
      if (errorText) return { ok: false, ...(await ends.failure(errorText.replace('net::', ''), url)) };
      if (loaderId !== undefined) await ends.loaded(loaderId);
      else {
        const refusal = await ends.moved(url);
        if (refusal) return { ok: false, ...refusal };
      }
      await live.past.read();
      // So that whoever asked has heard everything about the document before.
      await live.historyKnown;
      return { ok: true, download: false };
    } finally {
      ends.stop();
    }
  }

  return {
    load,
    async reload({ ignoreCache = false } = {}) {
      // Not waited for: it holds at once, and a page that has crashed or hangs would never answer.
      if (ignoreCache)
        live.session.send('Network.setCacheDisabled', { cacheDisabled: true }).catch(ignoreGone);
      await live.own.link.command('reload', live.key);
      if (!ignoreCache) return;
      const off = live.events.on('loading', (loading) => {
        if (loading) return;
        off();
        live.session.send('Network.setCacheDisabled', { cacheDisabled: false }).catch(ignoreGone);
      });
    },
    async stop() {
      await live.session.send('Page.stopLoading');
    },
    goBack: () => live.past.goBy(-1),
    goForward: () => live.past.goBy(1),
    history: () => live.past.read(),
    goToEntry: live.past.goTo,
    continueHistory: live.past.inherit,
    sessionStorage: (mostLetters) => readSessionStorage(live, mostLetters),
    returnSessionStorage: (storage) => returnSessionStorage(live, storage),
    callFirst: (script, args) => callUntil(live, (url) => url !== BLANK_URL, script, args),
    guardNavigation: live.gate.guard,
  };
}

interface LoadEnds {
  /** The load's failure, which the window tells with the engine's number for it. */
  failure(description: string, url: string): Promise<LoadFailure>;
  /** Settles when the document has loaded, or when it never will. */
  loaded(loaderId: string): Promise<void>;
  /**
   * Settles when the document, which stays, is at its new place. The engine has only asked the page for that, which may
   * be busy, or refuse: then it gives the failure.
   */
  moved(url: string): Promise<LoadFailure | undefined>;
  stop(): void;
}

/** Begins to listen before a load does, because its end may be told before its beginning is answered. */
function watchEnds(live: LiveView): LoadEnds {
  const { events, session, targetId } = live;
  const failures: LoadFailure[] = [];
  const loadedIds = new Set<string>();
  const places = new Set<string>();
  let hasNextDocument = false;
  let died = false;
  let look = () => {};

  const offs = [
    events.on('load-failed', (failure) => {
      if (failure.mainFrame) failures.push(failure);
      look();
    }),
    session.on('Page.lifecycleEvent', ({ frameId, name, loaderId }) => {
      if (frameId === targetId && name === 'load') loadedIds.add(loaderId);
      look();
    }),
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === targetId) places.add(url);
      look();
    }),
    session.on('Page.frameNavigated', ({ frame: { id } }) => {
      if (id === targetId) hasNextDocument = true;
      look();
    }),
    events.on('loading', () => look()),
    events.on('crashed', () => {
      died = true;
      look();
    }),
    events.on('closed', () => look()),
  ];
  const settled = <Value>(read: () => Value | undefined) =>
    new Promise<Value>((resolve) => {
      look = () => {
        const value = read();
        if (value !== undefined) resolve(value);
      };
      look();
    });

  return {
    async failure(description, url) {
      const { code, toldWithinMs } = description === 'ERR_ABORTED' ? ABORTED : OTHER_FAILURE;
      const late = setTimeout(() => {
        failures.push({ code, description, url });
        look();
      }, toldWithinMs);
      const found = await settled(() => failures.find((failure) => failure.description === description));
      clearTimeout(late);
      return { code: found.code, description, url: found.url };
    },
    async loaded(loaderId) {
      const over = ({ loading, closed }: ViewState) => !loading || closed || died;
      await settled(() => loadedIds.has(loaderId) || over(live.state.current) || undefined);
    },
    async moved(url) {
      const place = URL.parse(url)?.href ?? url;
      const refusal = () => failures.find((failure) => failure.url === place);
      const isOver = () => hasNextDocument || live.state.current.closed || died;
      await settled(() => places.has(place) || refusal() !== undefined || isOver() || undefined);
      return refusal();
    },
    stop() {
      for (const off of offs) off();
    },
  };
}
