import { createSecretMask } from '#shared/secrets/hide-secrets.ts';
import { secretsIn } from '#shared/secrets/typed-secrets.ts';

const MOST = 200;

let noted: readonly string[] = [];
let mask = createSecretMask(noted);

/**
 * Remembers, as long as the process runs, what was typed as a secret: it may come back in any text, such as a result, a
 * question or a log line, where nothing calls it one.
 */
export function noteTypedSecrets(message: string): void {
  const fresh = secretsIn(message).filter((secret) => !noted.includes(secret));
  if (fresh.length === 0) return;
  noted = [...noted, ...fresh].slice(-MOST);
  mask = createSecretMask(noted);
}

export const notedSecrets = () => noted;

export const withoutNotedSecrets = (text: string) => mask(text);
