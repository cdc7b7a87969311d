/*
 * Runs the music functions against prepared pages in a real browser context instead of the live
 * services. Each test visits a sample page, starts or controls playback, and compares the reported
 * result with what the page then shows. The choice among search results is handed in by the test,
 * so no AI is asked. The pages share one context, which is closed after each test.
 */
import type { Page } from 'playwright-core';
import { afterAll, afterEach, expect, test } from 'vitest';

import { whileRendering } from '../../browser/contract.ts';
import type { PageWork } from '../page-work.ts';
import { openTestPages } from '../testing/open-test-pages.ts';
import { SAMPLE_PLAYER } from '../testing/sample-player.ts';
import { controlMediaPlayback, readCurrentPlayer } from './players.ts';
import {
  playFirstSpotifyResult,
  playFirstYouTubeMusicResult,
  playVideoAtUrl,
  type SelectResult,
} from './starting.ts';

const PLAYER = 'https://music.youtube.com/';
const web = await openTestPages();
/**
 * The lock is a mere pass-through here, so these tests say nothing about how concurrent work on
 * one page is kept apart.
 */
const work: PageWork = { browserRuntime: web.browserRuntime, withBrowserPageLock: (_page, run) => run() };
web.answer(PLAYER, SAMPLE_PLAYER);
// Closing the context closes its tabs, so a player left by one test cannot be counted in the next.
afterEach(() => web.browserRuntime.context.close());
afterAll(web.close);

const track = (page: Page) => page.textContent('.title');
/**
 * `select` runs at the moment of choice, which lets a test change the page before the chosen row
 * is pressed.
 */
const search = (page: Page, query: string, select: () => Promise<unknown>) =>
  whileRendering(page, () => playFirstYouTubeMusicResult(page, query, select as SelectResult));

test('of two players the one that plays is meant, and "play" starts no other song', async () => {
  const [playing, unused] = [await web.visit(PLAYER), await web.visit(PLAYER)];
  // Two players are open but neither has a track, so there is no current one.
  expect(await readCurrentPlayer(web.browserRuntime)).toBeNull();
  expect(await search(playing, 'blue train', async () => ({ index: 1 }))).toMatchObject({ started: true });
  expect(await controlMediaPlayback(work, 'play')).toMatchObject({ ok: true });
  expect(await controlMediaPlayback(work, 'pause')).toMatchObject({ message: 'Paused YouTube Music.' });
  expect(await readCurrentPlayer(web.browserRuntime)).toEqual({
    service: 'youtube_music',
    playback: 'paused',
  });
  expect(await controlMediaPlayback(work, 'play')).toMatchObject({ message: 'Resumed YouTube Music.' });
  // No Spotify tab is open, so the filter leaves nothing to check and the YouTube Music player is
  // not touched.
  expect(await controlMediaPlayback(work, 'pause', { service: 'spotify' })).toMatchObject({
    ok: false,
    checkedPages: 0,
  });
  // The first player still has its song after pausing and resuming, and the second was never
  // started.
  expect([await track(playing), await track(unused)]).toEqual(['Blue Train', '']);
});

// Each row gives the end of the test's name, the choice, the expected report and the title left in
// the player. In the second, the first result is removed during the choice, so index 0 no longer
// means the row that was offered.
test.each<[string, (page: Page) => Promise<unknown>, object, string]>([
  ['is none of the results', async () => ({ index: 7 }), { strategy: 'selection_required' }, ''],
  [
    'has moved meanwhile',
    (page) =>
      page
        .locator('a')
        .first()
        .evaluate((link) => link.parentElement?.remove())
        .then(() => ({ index: 0 })),
    { strategy: 'result_changed' },
    '',
  ],
  [
    'begins with an advertisement',
    async () => ({ index: 2 }),
    { reason: expect.stringContaining('advertisement') },
    'Advertisement',
  ],
])('a song that %s has not started', async (_, select, told, playing) => {
  const page = await web.visit(PLAYER);
  expect(await search(page, 'song', () => select(page))).toMatchObject({ started: false, ...told });
  expect(await track(page)).toBe(playing);
});

// Both pages have a footer with text. Only in the second does the click turn the label into
// "Pause", and only that counts as a start.
test.each([
  ['', false],
  ['this.ariaLabel = "Pause"', true],
])('Spotify has started when it can be paused, not when it has a footer (%j)', async (onclick, started) => {
  web.answer(
    'https://open.spotify.com/',
    `<button aria-label="Play" onclick='${onclick}'>▶</button><footer>Sign up</footer>`,
  );
  expect(
    await whileRendering(await web.visit('https://open.spotify.com/'), playFirstSpotifyResult),
  ).toMatchObject({ started });
});

test('a video counts as played only at its own address', async () => {
  web.answer('https://example.com/watch', `${SAMPLE_PLAYER}<script>video.src = silence()</script>`);
  web.answer('https://example.com/gone', new URL('https://example.com/watch'));
  const page = await web.browserRuntime.context.newPage();
  const play = (url: string) => whileRendering(page, () => playVideoAtUrl(page, new URL(url)));
  // The fragment `#t` does not make it another address.
  expect(await play('https://example.com/watch#t')).toMatchObject({
    ok: true,
    message: 'Played "Sample player".',
  });
  expect(await play('https://example.com/gone')).toMatchObject({ ok: false, reason: 'video_url_not_opened' });
});
