import { maskTypedSecrets } from '#shared/secrets/typed-secrets.ts';
import { withoutHandoffCredential } from '#shared/web/handoff-fragment.ts';
import { isAuthorizationAddress } from './authorization-address.ts';
import { redactInlineExecutionSecrets } from './inline-secrets.ts';
import { withoutNotedSecrets } from './noted-secrets.ts';
import { redactSensitiveText } from './sensitive-text.ts';

/** A text of the conversation as it may be logged and kept. */
export function redactKeptText(value: unknown, threadId?: string): string {
  const told = maskTypedSecrets(redactSensitiveText(redactInlineExecutionSecrets(value)));
  return withoutNotedSecrets(told, threadId);
}

/** Any text or address of a task as it may be logged and kept; undefined for a sign-in under way. */
export function redactTaskText(text: string, threadId?: string): string | undefined {
  return isAuthorizationAddress(text) ? undefined : redactKeptText(withoutHandoffCredential(text), threadId);
}
