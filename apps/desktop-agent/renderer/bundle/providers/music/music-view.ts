// Draws the state of the music widget into its controls.
import { type MediaPlaybackEntry, MUSIC_SERVICE_NAMES } from '#shared/integrations/music.ts';
import type { MediaProvider } from '#shared/tabs/pages.ts';
import { surfaceState } from '../../core/surface-state.ts';

export type MusicPhase = 'idle' | 'playing' | 'pausing' | 'paused' | 'resuming';

export interface MusicStatus {
  readonly phase: MusicPhase;
  /** Empty for the name of the service. */
  readonly text: string;
}

export interface MusicState {
  readonly service: MediaProvider | null;
  readonly status: MusicStatus;
  /** A request to play or pause is under way. */
  readonly isBusy: boolean;
  /** The tab that the track controls are about. */
  readonly player: MediaPlaybackEntry | undefined;
  readonly minimizedServices: readonly MediaProvider[];
  /** Stands in the sidebar for a moment, in place of the status. */
  readonly trackError: string;
}

const SET_UP = 'Set up music';

export const isPlaying = ({ phase }: MusicStatus) => phase === 'playing' || phase === 'pausing';

export function showMusicState({
  service,
  status,
  isBusy,
  player,
  minimizedServices,
  trackError,
}: MusicState): void {
  const controls = surfaceState('music');
  const name = service && MUSIC_SERVICE_NAMES[service];
  const text = status.text || name || 'Set up';
  const playing = isPlaying(status);
  const paused = !playing && status.phase !== 'idle';
  const isMinimized = service !== null && minimizedServices.includes(service);
  const named = (label: string) => ({ 'aria-label': name ? label : SET_UP, title: name ? label : SET_UP });

  // A button that shows words is named by them; what it does is its title.
  controls.patch('media-toggle', {
    title: playing ? 'Pause music' : `Play music with ${name}`,
    classes: { 'is-playing': playing },
    hidden: !name,
    disabled: isBusy,
  });
  controls.patch('media-status', { children: text });
  controls.patch('sidebar-media', { hidden: false });
  controls.classNames('sidebar-media', {
    'is-playing': playing,
    'is-paused': paused,
    'has-track-controls': Boolean(player),
  });
  controls.patch('sidebar-media-status', {
    children: trackError || text,
    hidden: !trackError && status.phase !== 'idle',
  });
  controls.patch('sidebar-media-open', {
    title: named(isMinimized ? `Restore minimized ${name} tab` : `Open current ${name} player`).title,
    classes: { 'has-minimized-tab': isMinimized },
  });
  controls.patch('sidebar-media-open-option', { children: name ? `Open ${name}` : SET_UP });
  controls.patch('sidebar-media-toggle', {
    ...named(playing ? 'Pause music' : paused ? 'Resume music' : 'Play music'),
    disabled: isBusy,
  });
  controls.patch('sidebar-media-previous', { hidden: !player, disabled: !player?.canPreviousTrack });
  controls.patch('sidebar-media-next', { hidden: !player, disabled: !player?.canNextTrack });
  controls.patch('music-provider-change', { hidden: !name });
}

/** Has the popover offer the music services, or confirm the one that was just chosen. */
export function showProviderChoice(service: MediaProvider | null, isConfirmed: boolean): void {
  const controls = surfaceState('music');
  const name = MUSIC_SERVICE_NAMES[service ?? 'youtube_music'];
  const isCurrent = service === 'youtube_music';
  controls.patch('music-provider-heading', { children: isConfirmed ? 'Music is ready' : 'Music player' });
  controls.patch('music-provider-options', { hidden: isConfirmed });
  controls.patch('music-provider-youtube_music', {
    classes: { 'is-current': isCurrent },
    'aria-current': isCurrent,
  });
  controls.patch('music-provider-confirmation', { hidden: !isConfirmed });
  controls.patch('music-provider-confirmation-title', { children: `${name} is ready` });
  controls.patch('music-provider-confirmation-copy', {
    children: `Open ${name} to choose what to listen to, or play music in the background. Sign in if prompted.`,
  });
}
