import type { PendingFeature, PendingGlobal } from '../pending.ts';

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
    readonly OrvanVoiceCapture: PendingGlobal;
    readonly OrvanVoiceInput: PendingGlobal;
    readonly OrvanAutoBrowseVoice: PendingGlobal;
  };
}
