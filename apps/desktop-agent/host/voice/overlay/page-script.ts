import { API_PROGRESS_EVENT, BRIDGE_EVENT_CHANNEL_NAMES } from '#shared/bridge/host-events.ts';
import {
  BRIDGE_CALL_CHANNEL,
  BRIDGE_EVENT_CHANNEL,
  BRIDGE_PROTOCOL_VERSION,
} from '#shared/bridge/protocol.ts';
import { VOICE_OVERLAY_EVENTS, VOICE_OVERLAY_REQUESTS } from '#shared/voice/overlay.ts';
import type { PageWorldScript } from '#shell/types/index.ts';
import { publishVoiceOverlayHost } from './voice-overlay-preload.in-page.ts';

/** What the voice overlay's page gets before its own scripts: its way to the host, and nothing else. */
export function voiceOverlayScript(): PageWorldScript {
  const channels = {
    requests: VOICE_OVERLAY_REQUESTS,
    events: VOICE_OVERLAY_EVENTS,
    bridge: BRIDGE_CALL_CHANNEL,
    pushes: BRIDGE_EVENT_CHANNEL,
    progressEvent: API_PROGRESS_EVENT,
    proposalEvent: BRIDGE_EVENT_CHANNEL_NAMES['orvan-task:proposal'],
    version: BRIDGE_PROTOCOL_VERSION,
  };
  return {
    world: 'page',
    frames: 'main',
    channels: [
      BRIDGE_CALL_CHANNEL,
      BRIDGE_EVENT_CHANNEL,
      ...Object.values(VOICE_OVERLAY_REQUESTS),
      ...Object.values(VOICE_OVERLAY_EVENTS),
    ],
    source: `(connection) => (${publishVoiceOverlayHost})(connection, ${JSON.stringify(channels)})`,
  };
}
