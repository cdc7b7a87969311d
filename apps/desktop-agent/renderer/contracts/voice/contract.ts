import type { AutoBrowseGlobal } from './auto-browse.ts';
import type { VoiceDiscoveryFeature } from './discovery.ts';
import type { VoiceCaptureGlobal } from './voice-capture.ts';
import type { VoiceInputFeedbackFeature } from './voice-feedback.ts';
import type { VoiceInputGlobal } from './voice-input.ts';
import type { VoiceModeFeature, VoiceModePresentationFeature } from './voice-mode.ts';

/** Dictation, asking by voice and browsing by voice. */
export interface VoiceContract {
  features: {
    voiceMode: VoiceModeFeature;
    voiceModePresentation: VoiceModePresentationFeature;
    voiceInputFeedback: VoiceInputFeedbackFeature;
    voiceDiscovery: VoiceDiscoveryFeature;
  };
  surfaces: {
    voiceMode:
      | 'voice-mode-panel'
      | 'voice-mode-live'
      | 'voice-mode-hide'
      | 'voice-mode-close'
      | 'voice-mode-form'
      | 'voice-mode-status'
      | 'voice-mode-copy'
      | 'voice-mode-proposal'
      | 'voice-mode-command'
      | 'voice-mode-cancel'
      | 'voice-mode-record'
      | 'voice-mode-stop-audio'
      | 'voice-mode-open-task'
      | 'voice-mode-retry'
      | 'voice-mode-dock'
      | 'voice-mode-dock-status';
  };
  globals: {
    readonly OrvanVoiceCapture: VoiceCaptureGlobal;
    readonly OrvanVoiceInput: VoiceInputGlobal;
    readonly OrvanAutoBrowseVoice: AutoBrowseGlobal;
  };
}
