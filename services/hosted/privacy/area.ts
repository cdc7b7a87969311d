import type { HostedArea } from '../area.ts';
import { judgeConsentPrompt } from './consent-by-labels.ts';

export function create(): HostedArea {
  return { answers: { chooseCookieConsentControl: judgeConsentPrompt } };
}
