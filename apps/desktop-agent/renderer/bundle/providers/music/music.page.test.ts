import { expect, onTestFinished, test, vi } from 'vitest';
import type { MediaPlaybackEntry } from '#shared/integrations/music.ts';
import type { MusicSources } from '../../../contracts/providers/music.ts';
import { createMusicWidget } from './music.ts';

test('the sidebar plays and pauses its own service, whatever sounds elsewhere', async () => {
  const apiRequest = vi.fn(async (_path: string, _options: object) => Response.json({ ok: true }));
  let tellTabs = (_listed: readonly MediaPlaybackEntry[]) => {};
  vi.stubGlobal('orvanBrowser', {
    onMediaPlayback: (follow: typeof tellTabs) => {
      tellTabs = follow;
    },
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  const music = createMusicWidget({
    apiRequest,
    getUiPreference: () => 'youtube_music',
    revealProgressiveFeature() {},
  } as unknown as MusicSources);
  const player = { provider: 'youtube_music', hasMedia: true } as MediaPlaybackEntry;
  const other = { provider: 'spotify', hasMedia: true, playing: true } as MediaPlaybackEntry;
  tellTabs([other, { ...player, playing: false }]);
  await music.toggleMedia();
  const asked = apiRequest.mock.calls.map(([, options]) => options);
  expect(asked).toEqual([{ method: 'POST', body: { action: 'play', service: 'youtube_music' } }]);
});
