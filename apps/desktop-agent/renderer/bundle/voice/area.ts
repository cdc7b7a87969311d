import type { VoiceContract } from '../../contracts/voice/contract.ts';
import { type BundleArea, stub } from '../core/bundle-area.tsx';

export const voiceArea: BundleArea<VoiceContract> = {
  features: {
    voiceMode: stub,
    voiceModePresentation: stub,
    voiceInputFeedback: stub,
    voiceDiscovery: stub,
  },
};
