import type { AutoBrowse } from '../../contracts/voice/auto-browse.ts';
import type { VoiceOperations } from '../../contracts/voice/operations.ts';
import type { VoiceInput } from '../../contracts/voice/voice-input.ts';
import type { VoiceModeController } from '../../contracts/voice/voice-mode.ts';
import { voiceModeSpokenResult } from '../../page/results/voice-result.ts';
import { feature } from '../feature.ts';
import type { ControllerArea, PageParts } from '../page-parts.ts';
import { createAutoBrowse, offerAutoBrowse } from './auto-browse.ts';
import { createDictation, offerDictation } from './dictation.ts';
import { createSoleListener, type SoleListener } from './sole-listener.ts';
import { offerVoiceMode } from './voice-mode.ts';

export interface VoiceParts {
  readonly voice: VoiceOperations;
  readonly soleListener: SoleListener;
  readonly voiceInput: VoiceInput;
  readonly voiceMode: VoiceModeController;
  readonly autoBrowse: AutoBrowse;
}

/** Dictation, asking by voice and browsing by voice. Nothing of it is made before somebody wants to speak. */
export const voiceArea: ControllerArea<VoiceParts> = {
  parts: {
    voice: createVoice,
    soleListener: createSoleListener,
    voiceInput: createDictation,
    voiceMode: (page) => feature('voiceMode').init(page),
    autoBrowse: createAutoBrowse,
  },
  atStart: ['soleListener'],
  start(page) {
    if (!page.document.isInternal) {
      offerVoiceMode(page);
      offerAutoBrowse(page);
    }
    offerDictation(page);
  },
};

function createVoice(page: PageParts): VoiceOperations {
  return Object.freeze({
    speakResult(result) {
      const { speech } = voiceModeSpokenResult(result);
      return new Promise<void>((onEnd) => page.voiceMode.speakVoiceMode(speech, { onEnd }));
    },
    isTalkingToAsk: () => page.voiceMode.getBrowserAssistantVoiceSessionActive(),
  } satisfies VoiceOperations);
}
