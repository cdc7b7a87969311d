// What the music players in the tabs are doing, and lowering them while the person speaks.
import { isDeepStrictEqual } from 'node:util';

import { createEpoch } from '#shared/epoch.ts';
import type { MediaPlaybackEntry, TabMediaState } from '#shared/integrations/music.ts';
import { mediaProviderForUrl, mediaProviderHosts } from '#shared/tabs/pages.ts';
import type { PageView } from '#shell/types/index.ts';
import type { Bridge } from '../bridge/bridge.ts';
import type { Tab, Tabs } from '../tabs/contract.ts';
import { duckFrameMedia, readFrameMedia, recordSkipHandlers, reportMediaChanges } from './media.in-page.ts';

export interface MediaPlayback {
  listMediaPlayback(): MediaPlaybackEntry[];
  /** Lowers the music. This and `restoreMediaPlayback` give how many media elements they changed. */
  duckMediaPlayback(token: string): Promise<number>;
  restoreMediaPlayback(token: string): Promise<number>;
}

const IDLE: TabMediaState = { hasMedia: false, playing: false, canPreviousTrack: false, canNextTrack: false };
const PLAYER_ORIGINS = Object.values(mediaProviderHosts).map((host) => `https://${host}`);
const SCRIPT_TIMEOUT_MS = 3000;

const providerOf = (tab: Tab) =>
  tab.incognito || tab.discardedPage ? null : mediaProviderForUrl(tab.currentUrl);

/** Limits a script to music players: every other website is spared its work. */
const inPlayersOnly = (script: unknown) =>
  `(host) => ${JSON.stringify(PLAYER_ORIGINS)}.includes(location.origin) && (${script})(host)`;

export function createMediaPlayback(tabs: () => Tabs, bridge: Bridge): MediaPlayback & { connect(): void } {
  const observers = new WeakMap<PageView, ReturnType<typeof observeBrowserMediaState>>();

  function listMediaPlayback(): MediaPlaybackEntry[] {
    return tabs()
      .all()
      .flatMap((tab) => {
        const provider = providerOf(tab);
        return provider ? [{ id: tab.id, provider, ...(observers.get(tab.view)?.snapshot() ?? IDLE) }] : [];
      });
  }

  async function changeVolume(token: unknown, lower: boolean): Promise<number> {
    const frames = tabs()
      .all()
      .filter(providerOf)
      .flatMap(({ view }) => view.frames);
    const counts = frames.map((frame) =>
      frame
        .call(duckFrameMedia, [String(token ?? ''), lower], { timeoutMs: SCRIPT_TIMEOUT_MS })
        .catch(() => 0),
    );
    return (await Promise.all(counts)).reduce((sum, count) => sum + count, 0);
  }

  function connect(): void {
    const { mainIpc, authorizedIpc, events } = bridge;
    mainIpc.handle('orvan-browser:media-playback', listMediaPlayback);
    mainIpc.handle('orvan-browser:media-duck', (_, token) => changeVolume(token, true));
    mainIpc.handle('orvan-browser:media-restore', (_, token) => changeVolume(token, false));
    authorizedIpc.on(
      'orvan-browser-page:media-session-changed',
      ({ view }) => observers.has(view),
      ({ view }) => void observers.get(view)?.refresh(),
    );
    tabs().addPageScript({
      world: 'page',
      frames: 'main',
      channels: [],
      source: inPlayersOnly(recordSkipHandlers),
    });
    tabs().addPageScript({ world: 'isolated', frames: 'main', source: inPlayersOnly(reportMediaChanges) });
    tabs().listen({
      created: (tab) =>
        void observers.set(
          tab.view,
          observeBrowserMediaState(tab.view, () => providerOf(tab) !== null, tabs().emitOpenBrowserPages),
        ),
      listed: (window) => events.pushToWindow(window, 'orvan-browser:media-playback', listMediaPlayback()),
    });
  }

  return Object.freeze({
    listMediaPlayback,
    duckMediaPlayback: (token: string) => changeVolume(token, true),
    restoreMediaPlayback: (token: string) => changeVolume(token, false),
    connect,
  });
}

/** Reads a page when something has happened in it, and never by the clock. */
function observeBrowserMediaState(view: PageView, enabled: () => boolean, changed: () => void) {
  const reads = createEpoch();
  let state = IDLE;

  function publish(next: TabMediaState): void {
    if (isDeepStrictEqual(next, state)) return;
    state = next;
    changed();
  }

  async function refresh(): Promise<void> {
    const isLatest = reads.begin();
    if (!enabled()) return publish(IDLE);
    const reading = view.frames.map((frame) =>
      frame.call(readFrameMedia, [], { world: 'page', timeoutMs: SCRIPT_TIMEOUT_MS }),
    );
    const frames = await Promise.all(reading).catch(() => null);
    if (!frames || !isLatest() || !enabled()) return;
    const any = (field: keyof TabMediaState) => frames.some((frame) => frame?.[field] === true);
    publish({
      hasMedia: any('hasMedia'),
      playing: any('playing'),
      canPreviousTrack: any('canPreviousTrack'),
      canNextTrack: any('canNextTrack'),
    });
  }

  function reset(): void {
    reads.begin();
    publish(IDLE);
  }

  for (const event of ['audible', 'dom-ready', 'loaded'] as const) view.on(event, () => void refresh());
  view.on('committed', ({ mainFrame }) => mainFrame && reset());
  view.on('crashed', reset);
  return { snapshot: () => state, refresh };
}
