import type { ResultMessagesFeature } from '../../../contracts/tasks/answers/result-features.ts';
import type { AccountIdentity } from '../../../contracts/tasks/task-execution.ts';
import { emailVerificationPrompt } from '../../core/email-verification-prompt.ts';
import { createFinalMessage } from './messages/final-message.ts';
import { normalizeUserFacingResult, resultAuthenticationService } from './messages/normalize-result.ts';
import {
  authenticationDiagnosticService,
  userFacingAssistantMessage,
} from './messages/sign-in-diagnostic.ts';
import { createVoiceResult } from './messages/voice-result.ts';

export const resultMessages: ResultMessagesFeature = {
  init(sources) {
    const messages = createFinalMessage(sources);
    return Object.freeze({
      ...messages,
      authenticationDiagnosticService,
      userFacingAssistantMessage,
      resultAuthenticationService,
      normalizeUserFacingResult,
      voiceModeSpokenResult: createVoiceResult(sources, messages.resultMessage),
      creditExhaustionMessage,
    });
  },
};

function creditExhaustionMessage(account?: AccountIdentity | null): string {
  if (account?.verified === false) return emailVerificationPrompt(account).message;
  if (account?.verified === true) {
    return 'You don’t have enough AI credits to start this request. Review your balance or request more credits in Billing.';
  }
  return 'I couldn’t refresh your account status right now. Try again, or open Billing to review it.';
}
