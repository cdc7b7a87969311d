import type { MediaProvider } from '../tabs/pages.ts';

export const MUSIC_SERVICE_NAMES: Readonly<Record<MediaProvider, string>> = {
  youtube_music: 'YouTube Music',
  spotify: 'Spotify',
};

export const MEDIA_ACTIONS = ['play', 'pause', 'previoustrack', 'nexttrack'] as const;
export type MediaAction = (typeof MEDIA_ACTIONS)[number];
export type SkipAction = Exclude<MediaAction, 'play' | 'pause'>;

export interface TabMediaState {
  readonly hasMedia: boolean;
  readonly playing: boolean;
  readonly canPreviousTrack: boolean;
  readonly canNextTrack: boolean;
}

/** A tab that shows a music player. */
export interface MediaPlaybackEntry extends TabMediaState {
  readonly id: string;
  readonly provider: MediaProvider;
}

/** What the host's recorder leaves in a player's page as `__orvanMediaSession`. */
export interface RecordedMediaSession {
  actions(): string[];
  invoke(action: string): Promise<{ ok: boolean }>;
}

export type PlayerWindow = { readonly __orvanMediaSession?: RecordedMediaSession };

/** The player that the controls are about, of all that have a track. They come in the order of their opening. */
export function currentPlayerOf<Player extends { readonly playing: boolean }>(
  loaded: readonly Player[],
): Player | undefined {
  return loaded.findLast(({ playing }) => playing) ?? loaded.at(-1);
}
