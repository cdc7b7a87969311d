import type { VoiceOverlayHost } from '#shared/voice/overlay.ts';
import { createVoiceOverlayPage } from '../voice/overlay/overlay-page.ts';

const { orvanVoiceOverlay: host } = window as Window & { readonly orvanVoiceOverlay?: VoiceOverlayHost };

if (host) {
  const receive = createVoiceOverlayPage({
    document,
    host,
    capture: window.OrvanVoiceCapture,
    request: window.OrvanApi.request,
    synthesis: window.speechSynthesis,
  });
  Object.defineProperty(window, '__orvanVoiceOverlayShortcut', { value: receive });
}
