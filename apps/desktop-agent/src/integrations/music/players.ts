// The music players among the open pages: which one is meant, and pausing, resuming and skipping in it.
import type { Page } from 'playwright-core';

import { errorMessage } from '#shared/coded-error.ts';
import {
  currentPlayerOf,
  type MediaAction,
  MUSIC_SERVICE_NAMES,
  type SkipAction,
} from '#shared/integrations/music.ts';
import type { CurrentPlayerFact } from '#shared/policy/context/planner-context.ts';
import { type MediaProvider, mediaProviderForUrl, mediaProviderHosts } from '#shared/tabs/pages.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { pauseUnlessCancelled, readBrowserContext, whileRendering } from '../../browser/contract.ts';
import { getRequestCancellationSignal } from '../../execution/request-cancellation.ts';
import type { BrowserRuntime } from '../../runtime/browser-runtimes.ts';
import { attempt } from '../../turns/executors/attempt.ts';
import type { PageWork } from '../page-work.ts';
import { type MediaPageState, pressMediaControl, readMediaState, skipTrack } from './player.in-page.ts';

export interface Player extends MediaPageState {
  readonly page: Page;
  readonly service: MediaProvider;
}

export interface ControlOptions {
  /** Only the players of this service. */
  readonly service?: MediaProvider | null;
  readonly trackChangeWaitMs?: number;
}

const IDLE: MediaPageState = {
  trackLoaded: false,
  playing: false,
  paused: null,
  currentTime: 0,
  hasPauseButton: false,
  hasNowPlaying: false,
};
const CONTROL_WAIT_MS = 2400;

/** The page that was last played in, paused or skipped. */
const preferredPages = new WeakMap<BrowserRuntime, Page>();

export const markPreferredMediaPage = (browserRuntime: BrowserRuntime, page: Page) =>
  void preferredPages.set(browserRuntime, page);

/** What a music player does. One that does not answer within a second is idle. */
export async function readMediaPlaybackState(page: Page): Promise<MediaPageState> {
  return (await readBrowserContext(() => page.evaluate(readMediaState).catch(() => null))) ?? IDLE;
}

/** Whether a player can be heard. Some keep their media element out of the document. */
export const isSounding = ({ paused, playing, hasPauseButton }: MediaPageState) =>
  paused === null ? playing || hasPauseButton : !paused;

/** The open players, in the order of their opening. */
export async function readPlayers(
  browserRuntime: BrowserRuntime,
  only?: MediaProvider | null,
): Promise<Player[]> {
  const players = browserRuntime.context.pages().map(async (page) => {
    const service = mediaProviderForUrl(page.url());
    if (!service || (only && service !== only)) return [];
    const player = { page, service, ...(await readMediaPlaybackState(page)) };
    return isStillThere(player) ? [player] : [];
  });
  return (await Promise.all(players)).flat();
}

const isStillThere = ({ page, service }: Player) =>
  !page.isClosed() && mediaProviderForUrl(page.url()) === service;

const selectCurrentPlayer = (players: readonly Player[]) =>
  currentPlayerOf(players.filter(({ trackLoaded }) => trackLoaded));

/** The current player as the planner is told of it, which learns nothing of the track. */
export async function readCurrentPlayer(
  browserRuntime: BrowserRuntime | null,
): Promise<CurrentPlayerFact | null> {
  const player = browserRuntime && selectCurrentPlayer(await readPlayers(browserRuntime));
  return player ? { service: player.service, playback: player.playing ? 'playing' : 'paused' } : null;
}

/** The player to start something new in. */
export function selectExistingMediaPage(
  browserRuntime: BrowserRuntime,
  players: readonly Player[],
): Player | undefined {
  return (
    players.find(isSounding) ??
    players.find(({ page }) => page === preferredPages.get(browserRuntime)) ??
    players.at(-1)
  );
}

export async function controlMediaPlayback(
  work: PageWork,
  wish: MediaAction,
  options: ControlOptions = {},
): Promise<TaskExecution> {
  const { browserRuntime, withBrowserPageLock } = work;
  const players = await readPlayers(browserRuntime, options.service);
  const action = `media_${wish}` as const;
  const failed = (message: string) => ({ ok: false, action, message, checkedPages: players.length });
  async function succeeded({ page, service }: Player, message: string): Promise<TaskExecution> {
    markPreferredMediaPage(browserRuntime, page);
    const title = await page.title().catch(() => '');
    return {
      ok: true,
      verified: true,
      action,
      url: page.url(),
      title,
      service: MUSIC_SERVICE_NAMES[service],
      message,
    };
  }

  if (wish === 'nexttrack' || wish === 'previoustrack') {
    const which = wish === 'nexttrack' ? 'next' : 'previous';
    const player = selectCurrentPlayer(players);
    const outcome =
      player && (await attempt(() => withBrowserPageLock(player.page, () => skip(player, wish, options))));
    if (!player || !outcome || outcome === 'impossible') {
      return failed(`No active YouTube Music or Spotify player can skip to the ${which} track.`);
    }
    const name = MUSIC_SERVICE_NAMES[player.service];
    return outcome === 'skipped'
      ? succeeded(player, `Skipped to the ${which} track on ${name}.`)
      : failed(`${name} did not change the track.`);
  }

  const priority = (player: Player) =>
    mediaPagePriority(player, player.page === preferredPages.get(browserRuntime), wish);
  for (const player of players.toReversed().sort((a, b) => priority(b) - priority(a))) {
    if (await withBrowserPageLock(player.page, () => clickMediaControl(player, wish))) continue;
    return succeeded(
      player,
      `${wish === 'pause' ? 'Paused' : 'Resumed'} ${MUSIC_SERVICE_NAMES[player.service]}.`,
    );
  }
  return failed(`No active YouTube Music or Spotify player was found to ${wish}.`);
}

function mediaPagePriority(state: MediaPageState, isPreferred: boolean, wish: 'play' | 'pause'): number {
  const hasBegun = state.currentTime > 0 || state.hasNowPlaying;
  const ranks =
    wish === 'pause'
      ? [state.paused === false, state.hasPauseButton, isPreferred, hasBegun]
      : [isSounding(state), isPreferred, state.paused === true && hasBegun, hasBegun];
  return ranks.toReversed().lastIndexOf(true);
}

/** Gives the first player that would not pause, if any. */
export async function pauseOtherMediaPlayback(
  { browserRuntime, withBrowserPageLock }: PageWork,
  next: Page | undefined,
): Promise<Player | null> {
  for (const player of await readPlayers(browserRuntime)) {
    if (player.page === next || !isSounding(player)) continue;
    if (await withBrowserPageLock(player.page, () => clickMediaControl(player, 'pause'))) return player;
  }
  return null;
}

/** Gives why it failed, or null. It clicks once: a player may show the effect late, and a second click would undo it. */
async function clickMediaControl(player: Player, wish: 'play' | 'pause'): Promise<string | null> {
  const { page } = player;
  if (!isStillThere(player)) return 'The player is gone.';
  const before = await readMediaPlaybackState(page);
  // A player that plays has no play button of its own: the next one on its page would start another song.
  if (wish === 'play' && isSounding(before)) return null;
  return whileRendering(page, async () => {
    const pressed = () => page.evaluate(pressMediaControl, wish).catch(errorMessage);
    const refusal = await readBrowserContext(pressed, {
      timeoutMs: 5000,
      fallback: 'The player did not answer.',
    });
    if (refusal) return refusal;
    const hasChanged = (now: MediaPageState) =>
      wish === 'pause'
        ? now !== IDLE && !isSounding(now) && (now.paused === true || isSounding(before))
        : isSounding(now);
    const after = await watch(() => readMediaPlaybackState(page), hasChanged, CONTROL_WAIT_MS);
    return hasChanged(after) ? null : 'Clicked the media control but playback state did not visibly change.';
  });
}

async function skip(
  player: Player,
  action: SkipAction,
  { trackChangeWaitMs: waitMs = 5000 }: ControlOptions,
) {
  if (!isStillThere(player)) return null;
  const skipping = () =>
    player.page.evaluate(skipTrack, { action, host: mediaProviderHosts[player.service], waitMs });
  // A page too busy to answer must not keep its lock.
  return readBrowserContext(skipping, { timeoutMs: waitMs + 2000 });
}

/** Reads until the value is as wanted or the time is up, and gives the last one. */
export async function watch<Value>(
  read: () => Promise<Value>,
  isWanted: (value: Value) => unknown,
  timeoutMs: number,
): Promise<Value> {
  const deadline = Date.now() + timeoutMs;
  for (;;) {
    const isLast = Date.now() >= deadline;
    const value = await read();
    if (isLast || isWanted(value)) return value;
    await pauseUnlessCancelled(100, getRequestCancellationSignal());
  }
}
