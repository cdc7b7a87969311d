import type { VoiceContract } from '../../contracts/voice/contract.ts';
import { type BundleArea, useIsShown, whenFirstShown } from '../core/bundle-area.tsx';
import { createVoiceDiscovery } from './discovery-card.tsx';
import { createVoiceInputFeedback } from './feedback/voice-feedback.tsx';
import { createVoiceModePresentation } from './mode/presentation.ts';
import { createVoiceMode } from './mode/voice-mode.ts';
import { VoiceModePanel } from './mode/voice-mode-panel.tsx';

export const voiceArea: BundleArea<VoiceContract> = {
  features: {
    voiceMode: () => Object.freeze({ init: createVoiceMode }),
    voiceModePresentation: createVoiceModePresentation,
    voiceInputFeedback: createVoiceInputFeedback,
    voiceDiscovery: createVoiceDiscovery,
  },
  islands: {
    'voice-mode-panel': whenFirstShown(VoiceModePanel, () => useIsShown('voiceMode', 'voice-mode-panel')),
  },
};
