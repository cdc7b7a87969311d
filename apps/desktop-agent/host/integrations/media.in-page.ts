// What the host has done inside the pages of music players.
import type { PlayerWindow, RecordedMediaSession, TabMediaState } from '#shared/integrations/music.ts';
import type { PageConnection } from '#shell/types/index.ts';

/** Keeps the handlers that a player installs for the skip keys. Runs among the page's scripts, before them. */
export function recordSkipHandlers(): void {
  const session = navigator.mediaSession;
  if (!session || '__orvanMediaSession' in window) return;
  const handlers = new Map<string, MediaSessionActionHandler>();
  MediaSession.prototype.setActionHandler = new Proxy(MediaSession.prototype.setActionHandler, {
    apply(native, receiver, [action, handler]) {
      const result = Reflect.apply(native, receiver, [action, handler]);
      if (receiver !== session || (action !== 'previoustrack' && action !== 'nexttrack')) return result;
      const was = handlers.has(action);
      if (typeof handler === 'function') handlers.set(action, handler);
      else handlers.delete(action);
      if (was !== handlers.has(action)) dispatchEvent(new Event('__orvanmediasessionchange'));
      return result;
    },
  });
  const recorded: RecordedMediaSession = {
    actions: () => [...handlers.keys()],
    async invoke(action) {
      try {
        await handlers.get(action)?.call(session, { action: action as MediaSessionAction });
        return { ok: handlers.has(action) };
      } catch {
        return { ok: false };
      }
    },
  };
  Object.defineProperty(window, '__orvanMediaSession', { value: Object.freeze(recorded) });
}

/** Tells the host that there is something new to read, once for all that happens within a tenth of a second. */
export function reportMediaChanges(host: PageConnection): void {
  let isDue = false;
  function changed() {
    if (isDue) return;
    isDue = true;
    setTimeout(() => {
      isDue = false;
      host.send('orvan-browser-page:media-session-changed');
    }, 100);
  }
  for (const type of ['__orvanmediasessionchange', 'play', 'pause', 'ended', 'emptied', 'loadedmetadata']) {
    addEventListener(type, changed, true);
  }
}

export function readFrameMedia(): TabMediaState {
  const media = [...document.querySelectorAll<HTMLMediaElement>('audio, video')].filter(
    (one) => one.currentSrc || one.srcObject,
  );
  const actions = (window as PlayerWindow).__orvanMediaSession?.actions() ?? [];
  return {
    hasMedia: media.length > 0,
    playing: media.some((one) => !one.paused && !one.ended),
    canPreviousTrack: actions.includes('previoustrack'),
    canNextTrack: actions.includes('nexttrack'),
  };
}

/**
 * Lowers what can be heard under a token, or takes the token back. The volume returns when the last token has gone.
 * Gives how many elements were lowered, or got their volume back.
 */
export function duckFrameMedia(token: string, lower: boolean): number {
  const DUCKED_VOLUME = 0.2;
  function tokensOf({ dataset }: HTMLElement): unknown[] {
    try {
      const tokens = JSON.parse(dataset.orvantaVoiceDuckTokens ?? '[]');
      return Array.isArray(tokens) ? tokens : [];
    } catch {
      return [];
    }
  }
  let count = 0;
  for (const media of document.querySelectorAll<HTMLMediaElement>('audio, video')) {
    const { dataset } = media;
    const held = tokensOf(media);
    const isHeard =
      (media.currentSrc || media.srcObject) &&
      !media.paused &&
      !media.ended &&
      !media.muted &&
      media.volume > 0;
    if (!(lower ? isHeard : held.includes(token))) continue;
    if (held.length === 0) dataset.orvantaVoiceDuckVolume = String(media.volume);
    const tokens = [...held.filter((other) => other !== token), ...(lower ? [token] : [])];
    if (lower || tokens.length === 0) count++;
    if (tokens.length > 0) {
      dataset.orvantaVoiceDuckTokens = JSON.stringify(tokens);
      media.volume = Math.min(media.volume, DUCKED_VOLUME);
      continue;
    }
    const volume = Number(dataset.orvantaVoiceDuckVolume);
    if (Number.isFinite(volume)) media.volume = Math.min(1, Math.max(0, volume));
    delete dataset.orvantaVoiceDuckTokens;
    delete dataset.orvantaVoiceDuckVolume;
  }
  return count;
}
