import type { VoiceOperations } from '../../contracts/voice/operations.ts';
import type { VoiceInput } from '../../contracts/voice/voice-input.ts';
import { standIn } from '../../page/inert-api.ts';
import type { ControllerArea } from '../page-parts.ts';

export interface VoiceParts {
  readonly voice: VoiceOperations;
  readonly voiceInput: VoiceInput;
}

export const voiceArea: ControllerArea<VoiceParts> = {
  parts: {
    voice: () =>
      standIn('voice', {
        speakResult: () => undefined,
      }),
    voiceInput: () =>
      standIn('voiceInput', {
        isBusyFor: () => undefined,
        stop: () => undefined,
        consumeResponse: () => undefined,
      }),
  },
  start: hideVoiceControls,
};

/** Nobody should press a microphone that doesn't listen. */
function hideVoiceControls(): void {
  const away = { style: { display: 'none' } };
  const { surfaceState } = window.OrvanRenderer;
  for (const id of ['start-voice', 'start-voice-mode'] as const) surfaceState('taskStarter').patch(id, away);
  surfaceState('task-queue').patch('todo-voice', away);
  for (const id of ['browser-assistant-voice', 'browser-assistant-voice-mode'] as const)
    surfaceState('browserAssistantPanel').patch(id, away);
  for (const id of ['followup-voice', 'followup-voice-mode'] as const) {
    surfaceState('taskComposer').patch(id, away);
  }
}
