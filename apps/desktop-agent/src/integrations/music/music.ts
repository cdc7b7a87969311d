// Music and video as the sidebar's routes and the agent's actions ask for them.
import { isOneOf, textOf } from '#shared/checks.ts';
import { MEDIA_ACTIONS, type MediaAction, MUSIC_SERVICE_NAMES } from '#shared/integrations/music.ts';
import type { MediaProvider } from '#shared/tabs/pages.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { MUSIC_SERVICES } from '#shared/turns/request.ts';
import type { Runtime } from '../../area.ts';
import { browserPreparationProgress, sendBrowserExecution, whileRendering } from '../../browser/contract.ts';
import { requestMissingPolicy } from '../../hosted/access/ensure-hosted-access.ts';
import { siteSearchUrl } from '../../hosted/policy/site-urls.ts';
import { readJsonRequest } from '../../runtime/body-readers.ts';
import { getRuntimeWithTimeout, sendRuntimeStarting } from '../../runtime/browser-runtimes.ts';
import type { RouteReply } from '../../runtime/route.ts';
import { createRouteTable } from '../../runtime/route-table.ts';
import { sendJson } from '../../runtime/send-json.ts';
import { logAction } from '../../storage/action-log.ts';
import type { ActionExecutors, ExecuteAction } from '../../turns/executors/action-executor.ts';
import { attempt } from '../../turns/executors/attempt.ts';
import { addressOf } from '../../turns/executors/open-url.ts';
import { type PageWork, pageWork } from '../page-work.ts';
import {
  controlMediaPlayback,
  markPreferredMediaPage,
  pauseOtherMediaPlayback,
  readPlayers,
  selectExistingMediaPage,
} from './players.ts';
import {
  navigateMediaPage,
  playDefaultYouTubeMusic,
  playFirstSpotifyResult,
  playFirstYouTubeMusicResult,
  playVideoAtUrl,
  type SelectResult,
} from './starting.ts';

/**
 * An unknown name becomes null rather than an error, so that each caller can apply its own
 * default.
 */
const serviceOf = (name: unknown) => (isOneOf(name, MUSIC_SERVICES) ? name : null);

/**
 * Builds the action executors and the HTTP routes over the same functions, so a song asked for in
 * a turn and one asked for in the sidebar take the same path through playMusicInBackground.
 */
export function createMusic(ground: Runtime) {
  const { ai, browser, siteAddresses, hostedServices, productPolicy, rootDir } = ground;
  const select: SelectResult = (facts) => ai.requestAIOperation('selectMediaResult', facts);

  // An empty query leads to the service's home page, where a recommendation can be taken, and any
  // other to its search page.
  function addressFor(service: MediaProvider, query: string): string {
    const { siteUrl } = siteAddresses;
    if (service === 'spotify')
      return query ? siteSearchUrl(siteUrl('spotifySearch'), query, '/') : siteUrl('spotifyHome');
    return query ? siteSearchUrl(siteUrl('youtubeMusicSearch'), query) : siteUrl('youtubeMusicHome');
  }

  /**
   * Plays music. Without a query it goes on with the track that a player has, or takes the first
   * recommendation.
   */
  async function playMusicInBackground(
    work: PageWork,
    service: MediaProvider,
    query: string,
  ): Promise<TaskExecution> {
    const { browserRuntime, withBrowserPageLock } = work;
    const action = service === 'spotify' ? 'play_spotify_music' : 'play_youtube_music';
    const name = MUSIC_SERVICE_NAMES[service];
    const existing = selectExistingMediaPage(browserRuntime, await readPlayers(browserRuntime, service));
    // Other players are silenced before anything starts, and the tab about to be used is exempt.
    // If one cannot be paused, the whole request stops here, so that two songs do not sound at
    // once.
    const stubborn = await pauseOtherMediaPlayback(work, existing?.page);
    if (stubborn) {
      const message = `${MUSIC_SERVICE_NAMES[stubborn.service]} is playing and could not be paused. Pause it, then try again.`;
      return { ok: false, action: 'media_pause', reason: 'media_pause_failed', message };
    }
    // Resuming needs both an empty query and a loaded track. With a query, the old track is not
    // what was asked for.
    const resumed =
      !query && existing?.trackLoaded ? await controlMediaPlayback(work, 'play', { service }) : null;
    // A resume that failed is not reported. The code goes on and starts music afresh in the same
    // tab.
    if (resumed?.ok) return resumed;

    // Awaited before an address is built or a tab created. A successful resume has returned by now
    // and does without it.
    await requestMissingPolicy(hostedServices, productPolicy);
    const url = addressFor(service, query);
    const page = existing?.page ?? (await browser.createPage(browserRuntime));
    // Spotify needs no distinction by query at this point, because the address has made it
    // already. YouTube Music has a separate way to start without a search.
    async function start() {
      await navigateMediaPage(page, url);
      if (service === 'spotify') return playFirstSpotifyResult(page);
      return query ? playFirstYouTubeMusicResult(page, query, select) : playDefaultYouTubeMusic(page);
    }
    const playback = await withBrowserPageLock(page, () => attempt(() => whileRendering(page, start)));
    if (!playback) {
      // Only a tab made for this request is closed. A player that was there before stays, even
      // when it could not be opened at the new address.
      if (!existing) await page.close().catch(() => {});
      const message = `${name} could not be opened. Check your connection, then try again.`;
      return { ok: false, action, reason: 'browser_navigation_failed', retryable: true, message };
    }
    // Either sign is enough: `started` or `engaged`. Only then is the tab marked as preferred, so
    // a failed attempt does not change which player is favoured.
    const ok = playback.started || playback.engaged;
    if (ok) markPreferredMediaPage(browserRuntime, page);
    // A reason from the player goes before the standard sentence. Without one, the query "blue
    // train" gives: Playing “blue train”, followed by the service's name.
    const message = playback.reason ?? `Playing ${query ? `“${query}”` : 'music'} on ${name}.`;
    return { ok, verified: ok, action, url: page.url(), title: name, playback, message };
  }

  const playMusic: ExecuteAction = async (request) => {
    const { music_query, url_or_query, music_service } = request.parameters;
    // The service named in the request goes first, then the turn's preference, then YouTube Music.
    // An unknown name is treated like none.
    const service = serviceOf(music_service) ?? request.turn.preferredMusicService ?? 'youtube_music';
    const query = textOf(music_query || url_or_query).trim();
    // "music" and "Some music" name no song, so they become an empty query and may resume a loaded
    // track. "jazz music" does not match the pattern and is searched for.
    return playMusicInBackground(
      await pageWork(ground, request),
      service,
      /^(some )?music$/i.test(query) ? '' : query,
    );
  };

  /** Plays a video, in the tab that shows it already, else in a new one beside the task. */
  const playVideo: ExecuteAction = async (request) => {
    const url = addressOf(request.parameters.url_or_query);
    if (!url) {
      const message = 'I need the exact video URL before I can play it.';
      return { ok: false, action: request.action, reason: 'invalid_video_url', message };
    }
    const work = await pageWork(ground, request);
    const { browserRuntime } = work;
    // A tab that already shows this address is used again, which spares a second copy of the
    // video.
    const showing = ground
      .services()
      .browserAutomation.selectActiveRuntimePage(browserRuntime.context.pages(), url.href);
    const page = showing ?? (await browser.createPage(browserRuntime, { owner: 'task' }));
    // The video's own tab is passed along so that it is exempt from the pausing.
    await pauseOtherMediaPlayback(work, page);
    sendBrowserExecution(browserRuntime, page, 'Video', browserPreparationProgress('navigate')).catch(
      () => {},
    );
    return work.withBrowserPageLock(page, () => whileRendering(page, () => playVideoAtUrl(page, url)));
  };

  // Makes an executor for one wish. It names no service, so the choice of player is left to
  // controlMediaPlayback.
  const control =
    (wish: MediaAction): ExecuteAction =>
    async (request) =>
      controlMediaPlayback(await pageWork(ground, request), wish);

  // The common course of both routes. There is no turn behind them, so an empty one is passed and
  // no preferred service is known. The start time is taken before waiting for the browser, so the
  // logged span includes that wait.
  async function answer(reply: RouteReply, command: string, run: (work: PageWork) => Promise<TaskExecution>) {
    const startedAt = new Date().toISOString();
    const browserRuntime = await getRuntimeWithTimeout(browser.getRuntime);
    // Without a runtime the reply says that it is starting; the command is neither run nor logged.
    if (!browserRuntime) return sendRuntimeStarting(reply);
    const result = await run(await pageWork(ground, { browserRuntime, turn: {} }));
    await logAction(rootDir, command, result, startedAt);
    // The status is 200 for a failed playback too. Whether it worked is told by `ok` in the body.
    sendJson(reply, 200, result);
  }

  return {
    executors: {
      play_music: playMusic,
      play_video: playVideo,
      pause_music: control('pause'),
      resume_music: control('play'),
      next_music_track: control('nexttrack'),
      previous_music_track: control('previoustrack'),
    } satisfies ActionExecutors,
    createRoutes: () =>
      createRouteTable({
        async 'POST /api/media-control'(request, reply) {
          const body = readJsonRequest(request);
          const wish = textOf(body.action).trim();
          // Checked before the browser is asked for, so a wrong wish gets its 400 without waiting,
          // and only known wishes reach the log's command name.
          if (!isOneOf(wish, MEDIA_ACTIONS)) {
            return sendJson(reply, 400, {
              ok: false,
              error: 'Media action must be play, pause, previoustrack or nexttrack.',
            });
          }
          await answer(reply, `media:${wish}`, (work) =>
            controlMediaPlayback(work, wish, { service: serviceOf(body.service) }),
          );
        },
        // Takes the query as it is given: unlike in the action, the word "music" is searched for
        // here, and only an empty query can resume.
        async 'POST /api/play-music'(request, reply) {
          const { service, query } = readJsonRequest(request);
          await answer(reply, 'play music', (work) =>
            playMusicInBackground(work, serviceOf(service) ?? 'youtube_music', textOf(query).trim()),
          );
        },
      }),
  };
}
