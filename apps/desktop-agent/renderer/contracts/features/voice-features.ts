/*
 * Types the voice features, all `PendingFeature`; `voiceDiscovery` and `voiceMode` have renamed
 * globals, `OrvanVoiceEducation` and `OrvanVoiceModeFeature`.
 */
import type { PendingFeature } from './pending-feature.ts';

/** Asking by voice. */
export interface VoiceFeatures {
  voiceMode: PendingFeature;
  voiceModePresentation: PendingFeature;
  voiceInputFeedback: PendingFeature;
  voiceDiscovery: PendingFeature;
}
