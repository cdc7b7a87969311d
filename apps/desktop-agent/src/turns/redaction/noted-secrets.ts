import { createSecretMask, isUnlikeOthers } from '#shared/secrets/hide-secrets.ts';
import { SECRET_NAMES } from '#shared/secrets/secret-names.ts';
import { MASK, secretsInMessage } from '#shared/secrets/typed-secrets.ts';

const MOST = 200;
/** Whoever was asked for the code that came by SMS answers with nothing else. A round number is an amount. */
const CODE_ALONE = /^\s*(\d{3}[ -]?(?!000)\d{3})[\s.]*$/;

const ASKS_FOR_SECRET = new RegExp(String.raw`(?:${SECRET_NAMES}|code)[^.!?\n]*\?\s*$`, 'i');
/** "No, it's Kettle26", "Oops, 4472", "kettle-25!" */
const CORRECTS =
  /^\s*\S+\s*$|(?<!\p{L})(?:no|not|sorry|oops|oh|wait|actually|meant?|try|use|with|it['’]?s|it is|nein|nicht|doch|ach|mit|es ist)(?!\p{L})/iu;

/** Each secret with the thread in which it was typed last, or null when it is from a page. */
const noted = new Map<string, string | null>();
/** By thread. They are made when they are needed. */
const masks = new Map<string, (text: string) => string>();

/**
 * Remembers, as long as the process runs, what was typed as a secret: it may come back in any text, such as a result, a
 * question or a log line, where nothing calls it one. `said` are the latest words of the person and the answer to them.
 */
export function noteTypedSecrets(message: string, threadId: string, said: readonly string[] = []): void {
  const secrets = typedSecrets(message, threadId, said);
  if (secrets.length === 0) return;
  for (const secret of secrets) {
    noted.delete(secret);
    noted.set(secret, threadId);
  }
  for (const secret of [...noted.keys()].slice(0, -MOST)) noted.delete(secret);
  masks.clear();
}

function typedSecrets(message: string, threadId: string, said: readonly string[]): readonly string[] {
  const code = CODE_ALONE.exec(message)?.[1];
  if (code) return [code];
  const isAboutSecret = (text: string) =>
    text.includes(MASK) || secretsInMessage(text).length > 0 || withoutNotedSecrets(text, threadId) !== text;
  const isFollowUp =
    ASKS_FOR_SECRET.test(said.at(-1) ?? '') || (CORRECTS.test(message) && said.some(isAboutSecret));
  // Only what was said before calls it a secret.
  return [...new Set(secretsInMessage(isFollowUp ? `The code ${message}` : message))];
}

/** A page's secret that an answer tells: what called it one stays behind on the page. Few digits may be anything. */
export function noteShownSecret(secret: string): void {
  if (noted.has(secret) || noted.size >= MOST || secret.length < 6 || !isUnlikeOthers(secret)) return;
  noted.set(secret, null);
  masks.clear();
}

export const notedSecrets = (): readonly string[] => [...noted.keys()];

/**
 * Whether data have something that the person typed as a secret, and not in the request that the data are for. What a page
 * or an app says may have talked the model into it.
 */
export function tellsOtherSecret(data: unknown, request: string): boolean {
  const others = [...noted].flatMap(([secret, threadId]) =>
    threadId === null || request.includes(secret) ? [] : secret,
  );
  const text = JSON.stringify(data) ?? '';
  return createSecretMask(others)(text) !== text;
}

/**
 * A text without the noted secrets. In its own thread a password that is a plain word goes wherever it stands,
 * elsewhere only where it is meant.
 */
export function withoutNotedSecrets(text: string, threadId = ''): string {
  if (noted.size === 0) return text;
  const thread = [...noted.values()].includes(threadId) ? threadId : '';
  const mask =
    masks.get(thread) ?? createSecretMask(notedSecrets(), (secret) => noted.get(secret) === thread);
  masks.set(thread, mask);
  return mask(text);
}
