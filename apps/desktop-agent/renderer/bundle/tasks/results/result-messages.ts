import type { ResultMessagesFeature } from '../../../contracts/tasks/answers/result-features.ts';
import { formatReadableJiraPayload } from '../../../page/results/account-profile.ts';
import { creditExhaustionMessage } from '../../../page/results/email-verification-prompt.ts';
import { finalMessage, resultMessage } from '../../../page/results/final-message.ts';
import {
  normalizeUserFacingResult,
  resultAuthenticationService,
} from '../../../page/results/normalize-result.ts';
import {
  authenticationDiagnosticService,
  userFacingAssistantMessage,
} from '../../../page/results/sign-in-diagnostic.ts';
import { voiceModeSpokenResult } from '../../../page/results/voice-result.ts';

/** What results say, for who can't import it. */
export const resultMessages: ResultMessagesFeature = {
  init: () =>
    Object.freeze({
      formatReadableJiraPayload,
      finalMessage,
      resultMessage,
      authenticationDiagnosticService,
      userFacingAssistantMessage,
      resultAuthenticationService,
      normalizeUserFacingResult,
      voiceModeSpokenResult,
      creditExhaustionMessage,
    }),
};
