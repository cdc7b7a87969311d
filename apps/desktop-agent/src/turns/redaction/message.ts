import { isAuthorizationAddress } from '#shared/secrets/authorization-address.ts';
import { maskMessage, maskText } from '#shared/secrets/typed-secrets.ts';
import { withoutHandoffCredential } from '#shared/web/handoff-fragment.ts';
import { redactInlineExecutionSecrets } from './inline-secrets.ts';
import { withoutNotedSecrets } from './noted-secrets.ts';
import { redactSensitiveText } from './sensitive-text.ts';

/** What the person typed to the agent, as it may be logged and kept. */
export const redactMessage = (value: unknown, threadId?: string): string =>
  withoutNotedSecrets(maskMessage(withoutCredentials(value)), threadId);

/** An answer or any other text of the conversation as it may be logged and kept: nothing in it is hidden on a guess. */
export const redactKeptText = (value: unknown, threadId?: string): string =>
  withoutNotedSecrets(maskedText(value), threadId);

/**
 * The length of a long text. From there on a search for secrets takes long, and an app's answer is kept again
 * with each step of its task.
 */
const LONG_TEXT = 10_000;
const MOST_REMEMBERED = 10;
const maskedLongTexts = new Map<string, string>();

function maskedText(value: unknown): string {
  if (typeof value !== 'string' || value.length < LONG_TEXT) return maskText(withoutCredentials(value));
  const masked = maskedLongTexts.get(value) ?? maskText(withoutCredentials(value));
  // The one not asked for the longest goes first.
  maskedLongTexts.delete(value);
  maskedLongTexts.set(value, masked);
  const [oldest] = maskedLongTexts.keys();
  if (maskedLongTexts.size > MOST_REMEMBERED && oldest !== undefined) maskedLongTexts.delete(oldest);
  return masked;
}

const withoutCredentials = (value: unknown) => redactSensitiveText(redactInlineExecutionSecrets(value));

/** Any text or address of a task as it may be logged and kept; undefined for a sign-in under way. */
export function redactTaskText(text: string, threadId?: string, isOwn = false): string | undefined {
  const kept = isOwn ? redactMessage : redactKeptText;
  return isAuthorizationAddress(text) ? undefined : kept(withoutHandoffCredential(text), threadId);
}
