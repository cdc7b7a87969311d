import type { VoiceOverlayHost } from '#shared/voice/overlay.ts';

/** Speech needs no more, and whatever the machine plays is no part of it. */
const SPEECH = {
  audio: {
    echoCancellation: { ideal: 'all' },
    noiseSuppression: true,
    autoGainControl: true,
    channelCount: { ideal: 1 },
    sampleRate: { ideal: 24_000 },
  },
} as unknown as MediaStreamConstraints;

export const openMicrophone = () => navigator.mediaDevices.getUserMedia(SPEECH);

export function closeMicrophone(stream: MediaStream | undefined): void {
  for (const track of stream?.getTracks() ?? []) track.stop();
}

type MusicHost = Partial<Pick<VoiceOverlayHost, 'duckMediaPlayback' | 'restoreMediaPlayback'>>;

/** Lowers the music in the browser's tabs. Gives what restores it, once the host has answered. */
export async function duckMusic(host: MusicHost | undefined = window.orvanBrowser): Promise<() => void> {
  const token = `voice-${Date.now()}-${Math.random().toString(36).slice(2)}`;
  if (!host?.duckMediaPlayback) return () => {};
  const isDucked = await host.duckMediaPlayback(token).then(
    () => true,
    () => false,
  );
  return () => {
    if (isDucked) host.restoreMediaPlayback?.(token).catch(() => {});
  };
}
