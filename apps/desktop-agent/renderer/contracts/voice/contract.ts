import type { PendingFeature, PendingGlobal } from '../pending.ts';
import type { VoiceCaptureGlobal } from './voice-capture.ts';

/** Dictation and asking by voice. */
export interface VoiceContract {
  features: {
    voiceMode: PendingFeature;
    voiceModePresentation: PendingFeature;
    voiceInputFeedback: PendingFeature;
    voiceDiscovery: PendingFeature;
  };
  surfaces: {
    voiceMode: string;
  };
  globals: {
    readonly OrvanVoiceCapture: VoiceCaptureGlobal;
    readonly OrvanVoiceInput: PendingGlobal;
    readonly OrvanAutoBrowseVoice: PendingGlobal;
  };
}
