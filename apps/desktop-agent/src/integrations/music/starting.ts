// Starts a song or a video in a page. Whether it plays is told by the page's media, never by what was clicked.
import type { Locator, Page } from 'playwright-core';
import type { UnreadReply } from '#shared/ai/replies/replies.ts';
import { membersOf, textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import { readBrowserContext } from '../../browser/contract.ts';
import { attempt } from '../../turns/executors/attempt.ts';
import {
  findPlayingControl,
  pressRow,
  readYouTubeMusicState,
  type YouTubeMusicState,
} from './player.in-page.ts';
import { isSounding, readMediaPlaybackState, watch } from './players.ts';

export interface Playback {
  readonly started: boolean;
  /** Something plays, if only an advertisement. */
  readonly engaged: boolean;
  /** How what was clicked was found, or why nothing was. */
  readonly strategy: string;
  /** For the user, when it did not start. */
  readonly reason: string | null;
}

/** Has the AI choose the result that was asked for: its `index`, or the `reason` why it is none. */
export type SelectResult = (facts: {
  query: string;
  candidates: string[];
}) => Promise<UnreadReply<'selectMediaResult'>>;

type Progress = Pick<YouTubeMusicState, 'paused' | 'currentTime'>;

const SILENT: YouTubeMusicState = { paused: null, currentTime: 0, playerTitle: '', isAdvertisement: false };

const visible = (page: Page, selector: string) => page.locator(selector).filter({ visible: true });
const has = async (locator: Locator) => (await locator.count().catch(() => 0)) > 0;
const readYouTubeMusic = (page: Page) => page.evaluate(readYouTubeMusicState).catch(() => SILENT);
const hasAdvanced = (before: Progress, now: Progress) =>
  now.paused === false || now.currentTime > before.currentTime + 0.25;
const notStarted = (strategy: string, reason: string): Playback => ({
  started: false,
  engaged: false,
  strategy,
  reason,
});

/**
 * Opens an address in a player. Players often interrupt their own navigation, which then counts as aborted
 * although the page arrives.
 */
export async function navigateMediaPage(page: Page, url: string): Promise<void> {
  const unlessAborted = (error: unknown) =>
    errorMessage(error).includes('ERR_ABORTED') ? error : Promise.reject(error);
  const hasArrived = () => URL.parse(page.url())?.host === new URL(url).host;
  const aborted = await page.goto(url, { waitUntil: 'domcontentloaded' }).then(() => null, unlessAborted);
  if (!aborted) return;
  await page.waitForLoadState('domcontentloaded', { timeout: 8000 }).catch(() => {});
  if (!hasArrived()) await page.goto(url, { waitUntil: 'commit', timeout: 15_000 }).catch(unlessAborted);
  if (!hasArrived()) throw aborted;
}

export async function playVideoAtUrl(page: Page, wanted: URL): Promise<TaskExecution> {
  const isReached = () => page.url().split('#')[0] === wanted.href.split('#')[0];
  if (!isReached()) await navigateMediaPage(page, wanted.href);
  const read = () => readMediaPlaybackState(page);
  const before = await watch(read, ({ paused }) => paused !== null, 12_000);
  if (before.paused) {
    const play = () =>
      page
        .locator('video, audio')
        .first()
        .evaluate((media: HTMLMediaElement) => media.play())
        .catch(() => {});
    await readBrowserContext(play, { timeoutMs: 5000 });
  }
  const after = await watch(read, (now) => hasAdvanced(before, now), 900);
  const title = await page.title().catch(() => '');
  const shown = `"${title.replace(/\s-\sYouTube\s*$/i, '').trim() || 'the video'}"`;
  const place = { action: 'play_video', url: page.url(), title } as const;
  const failed = (reason: Reason, message: string) => ({ ok: false, ...place, reason, message });
  if (!isReached())
    return failed('video_url_not_opened', `I could not open ${wanted.href} in the selected browser tab.`);
  if (hasAdvanced(before, after)) return { ok: true, verified: true, ...place, message: `Played ${shown}.` };
  const opened = `Opened ${shown} in the selected browser tab, but`;
  return after.paused === null
    ? failed('requested_source_not_playable', `${opened} this item is a webpage, not a playable video.`)
    : failed('video_playback_not_verified', `${opened} I could not verify that playback started.`);
}

/** The first recommendation on the user's home page. */
export async function playDefaultYouTubeMusic(page: Page): Promise<Playback> {
  const songs = visible(page, 'ytmusic-responsive-list-item-renderer a[href^="watch?v="]');
  const controls = visible(page, 'ytmusic-play-button-renderer');
  async function choose(): Promise<[string, Locator] | null> {
    if (await has(songs)) return ['home_quick_pick_song', songs.first()];
    const index = await controls.evaluateAll(findPlayingControl).catch(() => -1);
    return index < 0 ? null : ['home_playback_endpoint', controls.nth(index)];
  }
  const unavailable = 'A playable YouTube Music recommendation was not available.';
  const [strategy = 'no_home_recommendation', target] = (await watch(choose, Boolean, 8000)) ?? [];
  const before = await readYouTubeMusic(page);
  const isClicked = await target?.click({ timeout: 5000 }).then(
    () => true,
    () => false,
  );
  const isPlaying = (now: Progress) => hasAdvanced(before, now);
  const started = isClicked && isPlaying(await watch(() => readYouTubeMusic(page), isPlaying, 5000));
  return started ? { started, engaged: true, strategy, reason: null } : notStarted(strategy, unavailable);
}

/** Plays the first result on a page of search results. */
export async function playFirstYouTubeMusicResult(
  page: Page,
  query: string,
  select: SelectResult,
): Promise<Playback> {
  const rows = visible(page, 'ytmusic-responsive-list-item-renderer, ytmusic-card-shelf-renderer');
  const readRows = async () => (await rows.allTextContents()).map((text) => text.trim()).filter(Boolean);
  const texts = await watch(readRows, ({ length }) => length, 8000);
  const before = await readYouTubeMusic(page);
  const candidates = texts.slice(0, 50).map((text) => text.slice(0, 2000));
  const selection = membersOf(
    candidates.length > 0 ? await attempt(() => select({ query, candidates })) : undefined,
  );
  const { index } = selection;
  if (typeof index !== 'number' || candidates[index] === undefined) {
    return notStarted(
      'selection_required',
      textOf(selection.reason) || 'Music selection is unavailable. Please try again.',
    );
  }

  const trouble = 'The page may require login, a manual first click, or different result markup.';
  const pressed = await rows.evaluateAll(pressRow, { index, text: texts[index] }).catch(() => null);
  if (!pressed) return notStarted('result_changed', trouble);
  const hasStarted = (now: YouTubeMusicState) => youtubeMusicPlaybackStarted(query, before, now);
  const after = await watch(
    () => readYouTubeMusic(page),
    (now) => now.isAdvertisement || hasStarted(now),
    5000,
  );
  const started = hasStarted(after);
  const why = after.isAdvertisement
    ? 'YouTube Music opened an advertisement before the requested song.'
    : trouble;
  return {
    started,
    engaged: hasAdvanced(before, after),
    strategy: pressed === 'control' ? 'selected_result_play_button' : 'matching_result_double_click',
    reason: started ? null : why,
  };
}

function youtubeMusicPlaybackStarted(
  query: string,
  before: YouTubeMusicState,
  now: YouTubeMusicState,
): boolean {
  const [wanted, earlier, title = ''] = [query, before.playerTitle, now.playerTitle].map((text) =>
    text
      .toLowerCase()
      .replace(/[^\p{L}\p{N}]+/gu, ' ')
      .trim(),
  );
  const isNewTrack = !earlier || (title && title !== earlier) || (wanted && title.includes(wanted));
  return !now.isAdvertisement && hasAdvanced(before, now) && Boolean(isNewTrack);
}

export async function playFirstSpotifyResult(page: Page): Promise<Playback> {
  const controls = visible(page, 'button[aria-label*="Play"], button[data-testid="play-button"]');
  const rows = visible(page, '[data-testid="tracklist-row"], [role="row"]');
  await watch(() => has(controls.or(rows)), Boolean, 2500);
  const before = await readMediaPlaybackState(page);
  const trouble =
    'The page may require login, premium playback availability, a manual first click, or different result markup.';
  const isClicked = await has(controls);
  if (isClicked) await controls.first().dispatchEvent('click');
  if (!isClicked && !(await rows.evaluateAll(pressRow, { index: 0 }))) return notStarted('none', trouble);
  const strategy = isClicked ? 'visible_play_button' : 'first_track_double_click';
  // The now-playing bar proves nothing: a paused or signed-out player has one, too.
  const isPlaying = (now: typeof before) => isSounding(now) || now.hasPauseButton || hasAdvanced(before, now);
  const started = isPlaying(await watch(() => readMediaPlaybackState(page), isPlaying, 3000));
  return started ? { started, engaged: true, strategy, reason: null } : notStarted(strategy, trouble);
}
