import { redactInlineExecutionSecrets } from './inline-secrets.ts';
import { redactSensitiveText } from './sensitive-text.ts';

/** A text of the conversation as it may be planned with, logged and kept. */
export function redactMessage(value: unknown): string {
  return redactSensitiveText(redactInlineExecutionSecrets(value));
}
