// What runs inside the page of a music player.
import type { PlayerWindow } from '#shared/integrations/music.ts';

export interface MediaPageState {
  /** A track is there. The player's own chrome never counts. */
  readonly trackLoaded: boolean;
  readonly playing: boolean;
  /** Null where the page shows no media element. */
  readonly paused: boolean | null;
  readonly currentTime: number;
  readonly hasPauseButton: boolean;
  readonly hasNowPlaying: boolean;
}

export function readMediaState(): MediaPageState {
  const all = [...document.querySelectorAll<HTMLMediaElement>('video, audio')];
  const sourced = all.filter((media) => media.currentSrc || media.srcObject);
  const { metadata, playbackState } = navigator.mediaSession ?? {};
  const bar = document.querySelector('[data-testid="now-playing-widget"], footer, ytmusic-player-bar');
  return {
    trackLoaded: sourced.length > 0 || Boolean(metadata?.title || metadata?.artist),
    playing: sourced.some((media) => !media.paused && !media.ended) || playbackState === 'playing',
    paused: all[0]?.paused ?? null,
    currentTime: all[0]?.currentTime ?? 0,
    hasPauseButton:
      document.querySelector('button[aria-label*="Pause"], tp-yt-paper-icon-button[title*="Pause"]') !== null,
    hasNowPlaying: Boolean(bar?.textContent?.trim()),
  };
}

/** Presses the player's own control, else turns to its media element. Gives the reason when neither can be done. */
export async function pressMediaControl(action: 'play' | 'pause'): Promise<string | null> {
  const preferred = location.host.includes('spotify')
    ? [
        'button[data-testid="control-button-playpause"]',
        'button[aria-label="Pause"]',
        'button[aria-label="Play"]',
      ]
    : [
        ...['ytmusic-player-bar #play-pause-button', '#play-pause-button'],
        ...['tp-yt-paper-icon-button[title="Pause"]', 'tp-yt-paper-icon-button[title="Play"]'],
      ];
  const word = action === 'pause' ? /(^|\s)pause(\s|$)/i : /(^|\s)(play|resume)(\s|$)/i;
  const control = [
    ...preferred.flatMap((selector) => document.querySelector<HTMLElement>(selector) ?? []),
    ...document.querySelectorAll<HTMLElement>(
      'button, tp-yt-paper-icon-button, ytmusic-play-button-renderer',
    ),
  ].find((element) => {
    const label = [element.ariaLabel, element.title, element.dataset.testid, element.textContent].join(' ');
    if (!word.test(label) || /playlist/i.test(label)) return false;
    const { width, height } = element.getBoundingClientRect();
    return width > 0 && height > 0 && getComputedStyle(element).visibility !== 'hidden';
  });
  const media = document.querySelector<HTMLMediaElement>('video, audio');
  if (control) control.click();
  else if (media) await media[action]();
  else return 'No visible matching media control or media element.';
  return null;
}

/** Calls the site's own handler for a media key and watches for another track. Nothing about the track leaves the page. */
export async function skipTrack({ action, host, waitMs }: { action: string; host: string; waitMs: number }) {
  const session = (window as PlayerWindow).__orvanMediaSession;
  if (location.origin !== `https://${host}` || !session) return 'impossible';
  const wait = (ms: number) => new Promise<undefined>((resolve) => setTimeout(() => resolve(undefined), ms));
  function track() {
    const media = document.querySelector<HTMLMediaElement>('video, audio');
    const { title, artist, album } = navigator.mediaSession.metadata ?? {};
    return {
      identity: [title, artist, album, media?.currentSrc].join('\n'),
      isLoaded: Boolean(title || artist || media?.currentSrc || media?.srcObject),
      time: media?.currentTime ?? 0,
    };
  }
  const before = track();
  const deadline = Date.now() + waitMs;
  const invoked = await Promise.race([session.invoke(action), wait(waitMs)]);
  if (invoked?.ok === false) return 'impossible';
  for (;;) {
    const now = track();
    if (now.isLoaded && (now.identity !== before.identity || now.time < before.time - 2)) return 'skipped';
    if (Date.now() >= deadline) return 'unchanged';
    await wait(200);
  }
}

export interface YouTubeMusicState {
  readonly paused: boolean | null;
  readonly currentTime: number;
  readonly playerTitle: string;
  readonly isAdvertisement: boolean;
}

export function readYouTubeMusicState(): YouTubeMusicState {
  const video = document.querySelector('video');
  const playerTitle =
    document.querySelector('.title.ytmusic-player-bar, ytmusic-player-bar .title')?.textContent?.trim() ?? '';
  const marks = document.querySelectorAll(
    'ytmusic-player-ad-badge-renderer, .ytp-ad-player-overlay, .ytp-ad-text, [class*="ad-badge"]',
  );
  return {
    paused: video?.paused ?? null,
    currentTime: video?.currentTime ?? 0,
    playerTitle,
    isAdvertisement:
      [...marks].some((mark) => mark.checkVisibility()) ||
      /^(ad|advertisement)$|^(ad|advertisement)\s*[·•:\d]/i.test(playerTitle),
  };
}

/** The position of the first control that plays something, told by its data: labels are translated, or merely lead on. */
export function findPlayingControl(controls: Element[]): number {
  type Endpoint = { watchEndpoint?: { videoId?: string }; watchPlaylistEndpoint?: { playlistId?: string } };
  return controls.findIndex((control) => {
    const endpoint = (control as { data?: { playNavigationEndpoint?: Endpoint } }).data
      ?.playNavigationEndpoint;
    return endpoint?.watchEndpoint?.videoId || endpoint?.watchPlaylistEndpoint?.playlistId;
  });
}

/**
 * Starts the row at `index` of those that have a text, by its play control or else by a double click. With `text`, only
 * when it still reads so. Gives how it did, or null.
 */
export function pressRow(rows: HTMLElement[], { index, text }: { index: number; text?: string }) {
  const row = rows.filter((one) => one.textContent?.trim())[index];
  if (!row || (text !== undefined && row.textContent?.trim() !== text)) return null;
  const send = (target: Element, type: string) =>
    target.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true }));
  row.scrollIntoView({ block: 'center' });
  send(row, 'mouseover');
  const control = [...row.querySelectorAll<HTMLElement>('ytmusic-play-button-renderer')].find((one) =>
    one.checkVisibility({ visibilityProperty: true }),
  );
  send(control ?? row, 'mousemove');
  (control ?? row).click();
  if (!control) send(row, 'dblclick');
  return control ? 'control' : 'row';
}
