import { createSecretMask } from '#shared/secrets/hide-secrets.ts';
import { maskTypedSecrets, secretsIn } from '#shared/secrets/typed-secrets.ts';
import { withoutHandoffCredential } from '#shared/web/handoff-fragment.ts';
import { isAuthorizationAddress } from './authorization-address.ts';
import { redactInlineExecutionSecrets } from './inline-secrets.ts';
import { redactSensitiveText } from './sensitive-text.ts';

/** What was typed as a secret since the start. It may come back in any text: a result, a question, a log line. */
let typedSecrets: readonly string[] = [];
let withoutTyped = createSecretMask([]);
const MOST = 200;

export function noteTypedSecrets(message: string): void {
  const fresh = secretsIn(message).filter((secret) => !typedSecrets.includes(secret));
  if (fresh.length === 0) return;
  typedSecrets = [...typedSecrets, ...fresh].slice(-MOST);
  withoutTyped = createSecretMask(typedSecrets);
}

/** A text of the conversation as it may be logged and kept. */
export function redactKeptText(value: unknown): string {
  return withoutTyped(maskTypedSecrets(redactSensitiveText(redactInlineExecutionSecrets(value))));
}

/** Any text or address of a task as it may be logged and kept; undefined for a sign-in under way. */
export function redactTaskText(text: string): string | undefined {
  return isAuthorizationAddress(text) ? undefined : redactKeptText(withoutHandoffCredential(text));
}
