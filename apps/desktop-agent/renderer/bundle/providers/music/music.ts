// The music widget: choosing a service, and playing, pausing and skipping in its tab.
import { membersOf, textOf } from '#shared/checks.ts';
import {
  currentPlayerOf,
  type MediaPlaybackEntry,
  MUSIC_SERVICE_NAMES,
  type SkipAction,
} from '#shared/integrations/music.ts';
import { type MediaProvider, mediaProviderHosts } from '#shared/tabs/pages.ts';
import type { MusicSources, MusicWidget } from '../../../contracts/providers/music.ts';
import type { Execution } from '../../../contracts/tasks/operations.ts';
import { onPageEvent } from '../../../page/utilities/page-events.ts';
import { surfaceState } from '../../core/surface-state.ts';
import {
  isPlaying,
  type MusicState,
  type MusicStatus,
  showMusicState,
  showProviderChoice,
} from './music-view.ts';

const PREFERENCE = 'musicProvider';
/**
 * The service that can be chosen for good. Spotify is it only after somebody has asked for it, and not beyond
 * this page's life.
 */
const CHOOSABLE: MediaProvider = 'youtube_music';
const PLAY_TIMEOUT_MS = 30_000;
const TRACK_ERROR_MS = 3000;
const OPENERS = [
  'sidebar-media-open',
  'sidebar-media-toggle',
  'media-toggle',
  'music-provider-change',
] as const;

const PLAYING: MusicStatus = { phase: 'playing', text: 'Playing' };
const PAUSED: MusicStatus = { phase: 'paused', text: 'Paused' };
const idle = (text = ''): MusicStatus => ({ phase: 'idle', text });
const hasStarted = (execution: Execution) => execution?.playback?.started || execution?.playback?.engaged;

export function createMusicWidget(sources: MusicSources): MusicWidget {
  const { apiRequest } = sources;
  const controls = surfaceState('music');
  const ended = new AbortController();
  let state: MusicState = {
    service: sources.getUiPreference(PREFERENCE) === CHOOSABLE ? CHOOSABLE : null,
    status: idle(),
    isBusy: false,
    player: undefined,
    minimizedServices: [],
    trackError: '',
  };
  let tabs: readonly MediaPlaybackEntry[] | undefined;
  let protectedPlayback: Promise<boolean> | undefined;
  let isOpeningPlayer = false;

  function update(change: Partial<MusicState>): void {
    if (ended.signal.aborted) return;
    state = { ...state, ...change };
    if (state.service) sources.revealProgressiveFeature('music');
    showMusicState(state);
  }

  function choose(service: MediaProvider): void {
    sources.setUiPreference(PREFERENCE, service);
    update({ service, status: idle() });
    if (tabs) followTabs(tabs);
  }

  function followTabs(listed: readonly MediaPlaybackEntry[]): void {
    tabs = listed;
    const loaded = listed.filter(
      ({ provider, playing, hasMedia }) => provider === CHOOSABLE && (playing || hasMedia),
    );
    const player = state.service === 'spotify' ? undefined : currentPlayerOf(loaded);
    if (player && !state.service) choose(player.provider);
    else if (player) update({ player, status: player.playing ? PLAYING : PAUSED });
    else if (state.player) update({ player, status: idle() });
  }

  /**
   * Leaves Spotify to the system's browser where licensed audio can't be played. True when it was left to the
   * system's browser.
   */
  async function leftToSystemBrowser(service: MediaProvider, query = ''): Promise<boolean> {
    if (service !== 'spotify') return false;
    protectedPlayback ??= sources.supportsProtectedPlayback();
    if (await protectedPlayback) return false;
    const url = `https://${mediaProviderHosts.spotify}/${query && `search/${encodeURIComponent(query)}`}`;
    const opened = await sources.openExternalUrl(url).catch(() => undefined);
    if (state.service !== service) choose(service);
    update({ status: idle(opened?.ok ? 'Opened in browser' : 'Spotify unavailable') });
    return true;
  }

  async function openPlayer(): Promise<void> {
    const { service } = state;
    if (isOpeningPlayer || !service) return;
    isOpeningPlayer = true;
    try {
      if (!(await leftToSystemBrowser(service))) await sources.showPlayer(service);
    } finally {
      isOpeningPlayer = false;
    }
  }

  /** Sends a request to the player, one at a time. It gives the status that follows it. */
  async function whileBusy(meanwhile: MusicStatus, request: (before: MusicStatus) => Promise<MusicStatus>) {
    const { isBusy, status: before } = state;
    if (isBusy) return;
    update({ isBusy: true, status: meanwhile });
    const status = await request(before).catch(() => (before.phase === 'idle' ? idle('No player') : before));
    update({ isBusy: false, status });
  }

  function play(): Promise<void> {
    const service = state.service ?? CHOOSABLE;
    return whileBusy(idle(service === 'spotify' ? 'Opening Spotify' : 'Opening'), async (before) => {
      if (await leftToSystemBrowser(service)) return state.status;
      const signal = AbortSignal.timeout(PLAY_TIMEOUT_MS);
      const reply: Execution = await (
        await apiRequest('/api/play-music', { method: 'POST', body: { service }, signal })
      ).json();
      if ((reply.ok && reply.action === 'media_play') || hasStarted(reply)) return PLAYING;
      // The sidebar has room for a few words only.
      if (reply.message) sources.announce(reply.message);
      return before.phase === 'idle' ? idle(reply.message || "Couldn't start music") : before;
    });
  }

  /** Controls the player of that service, and not whichever one sounds. */
  async function control(
    action: 'play' | 'pause' | SkipAction,
    service = state.service ?? undefined,
  ): Promise<boolean> {
    return (
      await (await apiRequest('/api/media-control', { method: 'POST', body: { action, service } })).json()
    ).ok;
  }

  function toggleMedia(): Promise<void> {
    if (state.status.phase === 'idle') return play();
    return isPlaying(state.status)
      ? whileBusy({ phase: 'pausing', text: 'Pausing' }, async (before) =>
          (await control('pause')) ? PAUSED : before,
        )
      : whileBusy({ phase: 'resuming', text: 'Resuming' }, async (before) =>
          (await control('play')) ? PLAYING : before,
        );
  }

  async function skip(action: SkipAction): Promise<void> {
    if (await control(action, state.player?.provider).catch(() => false)) return;
    const trackError = "Couldn't change track";
    update({ trackError });
    sources.announce(trackError);
    setTimeout(() => update({ trackError: '' }), TRACK_ERROR_MS);
  }

  async function playFromQuery(query: string, service = CHOOSABLE): Promise<void> {
    if (await leftToSystemBrowser(service, query)) return;
    const name = MUSIC_SERVICE_NAMES[service];
    const before = state;
    update({ status: idle(`Opening ${name}`) });
    try {
      const response = await apiRequest('/api/play-music', { method: 'POST', body: { query, service } });
      const reply: Execution = await response.json();
      if (!response.ok || !reply.playback) {
        throw new Error(
          textOf(membersOf<unknown>(reply).error) || reply.message || `${name} could not be opened.`,
        );
      }
      choose(service);
      update({
        status: hasStarted(reply) ? { ...PLAYING, text: `Playing on ${name}` } : idle(`Opened in ${name}`),
      });
      if (!reply.playback.started && reply.message) sources.announce(reply.message);
    } catch (error) {
      update({ status: before.service ? before.status : idle(`${name} unavailable`) });
      throw error;
    }
  }

  function syncFromExecution(execution: Execution): void {
    if (execution?.action !== 'play_youtube_music' && execution?.action !== 'play_spotify_music') return;
    choose(execution.action === 'play_spotify_music' ? 'spotify' : CHOOSABLE);
    update({ status: hasStarted(execution) ? PLAYING : idle('Needs login') });
  }

  const isPopoverOpen = () => controls.get('music-provider-popover').hidden === false;
  const closePopover = () => controls.patch('music-provider-popover', { hidden: true });

  function togglePopover(place: 'sidebar' | 'toolbar' = 'sidebar'): void {
    showProviderChoice(state.service, false);
    controls.patch('music-provider-popover', {
      hidden: isPopoverOpen(),
      classes: { 'is-sidebar-anchored': place === 'sidebar' },
    });
  }

  function fromPopover(work: () => unknown): unknown {
    closePopover();
    return work();
  }

  const stops = [
    controls.on('media-toggle', 'click', () => (state.service ? toggleMedia() : togglePopover('toolbar'))),
    controls.on('sidebar-media-open', 'click', () => (state.service ? openPlayer() : togglePopover())),
    controls.on('sidebar-media-toggle', 'click', () => (state.service ? toggleMedia() : togglePopover())),
    controls.on('sidebar-media-previous', 'click', () => skip('previoustrack')),
    controls.on('sidebar-media-next', 'click', () => skip('nexttrack')),
    controls.on('music-provider-change', 'click', () => togglePopover()),
    controls.on('music-provider-open-now', 'click', () => fromPopover(openPlayer)),
    controls.on('music-provider-play-now', 'click', () => fromPopover(play)),
    controls.on('music-provider-youtube_music', 'click', () => {
      choose(CHOOSABLE);
      showProviderChoice(CHOOSABLE, true);
      // The button that had the keyboard is gone.
      document.getElementById('music-provider-play-now')?.focus();
    }),
    // Escape and a press outside close it, too.
    controls.subscribe('music-provider-popover', () => {
      for (const id of OPENERS) controls.patch(id, { 'aria-expanded': isPopoverOpen() });
      controls.className('sidebar-media', 'is-provider-open', isPopoverOpen());
    }),
    window.orvanBrowser?.onMediaPlayback?.(followTabs),
  ];
  onPageEvent(
    'minimized-tabs-updated',
    ({ pages }) => update({ minimizedServices: pages.flatMap(({ mediaProvider }) => mediaProvider ?? []) }),
    { signal: ended.signal },
  );
  window.orvanBrowser?.getMediaPlayback?.().then(
    (listed) => !tabs && Array.isArray(listed) && followTabs(listed),
    () => {},
  );
  update({});

  return Object.freeze({
    syncFromExecution,
    togglePopover,
    closePopover,
    toggleMedia,
    playFromQuery,
    dispose() {
      ended.abort();
      for (const stop of stops) stop?.();
    },
  });
}
