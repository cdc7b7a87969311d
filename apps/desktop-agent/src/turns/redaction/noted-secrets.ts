import { createSecretMask, isUnlikeOthers } from '#shared/secrets/hide-secrets.ts';
import { SECRET_NAMES } from '#shared/secrets/secret-names.ts';
import { looksSecret } from '#shared/secrets/secret-words.ts';
import { MASK, secretsIn } from '#shared/secrets/typed-secrets.ts';

const MOST = 200;
/** Whoever was asked for the code that came by SMS answers with nothing else. A round number is an amount. */
const CODE_ALONE = /^\s*(\d{3}[ -]?(?!000)\d{3})[\s.]*$/;

const ASKS_FOR_SECRET = new RegExp(String.raw`(?:${SECRET_NAMES})[^.!?\n]*\?\s*$`, 'i');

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
  const told = code ? [code] : secretsIn(message);
  if (told.length > 0) return told;
  if (ASKS_FOR_SECRET.test(said.at(-1) ?? '')) return secretWords(message);
  const isAboutSecret = said.some(
    (text) =>
      text.includes(MASK) || secretsIn(text).length > 0 || withoutNotedSecrets(text, threadId) !== text,
  );
  return isAboutSecret ? correctedSecrets(message, threadId) : [];
}

/** "No, it's Kettle26", "Oops, 4472", "kettle-25!": only what was said before calls it a password. */
function correctedSecrets(message: string, threadId: string): readonly string[] {
  const before = [...noted].flatMap(([secret, thread]) => (thread === threadId ? lettersOf(secret) : []));
  const words = secretWords(message);
  const alike = words.filter((word) => lettersOf(word).length > 3 && before.includes(lettersOf(word)));
  const rest = withoutNotedSecrets(message, threadId);
  const alone =
    rest.replaceAll(MASK, '').replace(INTERJECTION, '').trim().split(/\s+/).length === 1 ? words : [];
  return [...new Set([...secretsIn(`${MASK}. ${rest}`), ...alike, ...alone])].filter(
    (word) => !ISSUE.test(word),
  );
}

const INTERJECTION =
  /(?<!\p{L})(?:no|not|try|use|now|sorry|oh|oops|wait|actually|nein|nicht|doch|ach)(?!\p{L})[,.!]?|[,.]/giu;
const lettersOf = (word: string) => word.toLowerCase().replace(/\P{L}+/gu, '');
/** "No, it's SHOP-12" */
const ISSUE = /^[A-Z]{2,10}-\d{1,5}$/;

/** "What is the code of your gate?" "It's 90417": only the question calls it a secret. */
const secretWords = (answer: string) =>
  answer
    .split(/\s+/, 8)
    .map((word) => word.replace(/^["'„“]|[.,;)"'“”]+$/g, ''))
    .filter((word) => looksSecret(word) || /^\d{3}$/.test(word));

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
