// The secrets that people typed and that apps gave, as long as the process runs.
import { secretsGiven, withCodesAsTexts } from '#shared/secrets/given-secrets.ts';
import {
  createSecretMask,
  isFewDigits,
  isNoTerm,
  isNumber,
  isUnlikeOthers,
} from '#shared/secrets/hide-secrets.ts';
import { codesInProfile } from '#shared/secrets/spoken-secrets.ts';
import { currentBrowserExecutionOwner } from '../../browser/contract.ts';
import { secretsTold } from './told-secrets.ts';

const MOST = 200;
/** Each secret with the threads in which it was typed. One from a page has none. */
const noted = new Map<string, ReadonlySet<string>>();
/** Numbers that may be something else. They are hidden only in the thread in which they were typed. */
let guessed: readonly { readonly secret: string; readonly threadId: string }[] = [];
/** What hides the secrets of each thread. They are made when they are needed. */
const masks = new Map<string, (text: string) => string>();

/**
 * Remembers, as long as the process runs, what was typed as a secret: it may come back in any text, such as a result, a
 * question or a log line, where nothing calls it one. `said` are the latest words of the person and the answer to them.
 */
export function noteTypedSecrets(message: string, threadId: string, said: readonly string[] = []): void {
  const { sure, guesses } = secretsTold(message, said, {
    all: typedIn(threadId),
    last: [...noted].findLast(([, threads]) => threads.has(threadId))?.[0] ?? '',
    hide: (text) => withoutNotedSecrets(text, threadId),
  });
  if (sure.length + guesses.length === 0) return;
  for (const secret of sure) {
    const threads = noted.get(secret) ?? [];
    noted.delete(secret);
    noted.set(secret, new Set([...threads, threadId]));
  }
  for (const secret of [...noted.keys()].slice(0, -MOST)) noted.delete(secret);
  guessed = [...guessed, ...guesses.map((secret) => ({ secret, threadId }))].slice(-MOST);
  masks.clear();
}

/**
 * A page's secret that an answer tells: what called it one stays behind on the page. A short one, or a number such as
 * 123456, may be anything in another conversation.
 */
export function noteShownSecret(secret: string): void {
  const isAnyNumber = /^\d{1,8}$/.test(secret) && currentBrowserExecutionOwner() !== null;
  if (isUnlikeOthers(secret)) noteFromOutside(secret, secret.length >= 6 && !isAnyNumber);
}

/**
 * Notes the secrets that a tool of an app gives, such as a new key: the words of its answer often don't call them that.
 * Returns the answer in a form in which they can be hidden.
 */
export function noteGivenSecrets<Answer>(tool: string, sent: unknown, answer: Answer): Answer {
  const given = secretsGiven(tool, sent, answer);
  for (const secret of given) noteFromOutside(secret, secret.length >= 6 && isUnlikeOthers(secret));
  return withCodesAsTexts(answer, given);
}

/** `isUnique`: it means nothing else in any conversation. */
function noteFromOutside(secret: string, isUnique: boolean): void {
  if (!isUnique) {
    const threadId = currentBrowserExecutionOwner()?.taskId;
    if (!threadId || isTypedIn(threadId, secret)) return;
    guessed = [...guessed, { secret, threadId }].slice(-MOST);
  } else {
    if (noted.has(secret) || noted.size >= MOST) return;
    noted.set(secret, new Set());
  }
  masks.clear();
}

/** The secrets that the work at hand has to hide. */
export const notedSecrets = (threadId = currentBrowserExecutionOwner()?.taskId): readonly string[] => [
  ...noted.keys(),
  ...guessed.flatMap((guess) => (guess.threadId === threadId ? guess.secret : [])),
];

const typedIn = (threadId: string) => notedSecrets(threadId).filter((secret) => isTypedIn(threadId, secret));
const isTypedIn = (threadId: string, secret: string): boolean =>
  noted.get(secret)?.has(threadId) ||
  guessed.some((guess) => guess.threadId === threadId && guess.secret === secret);

/** Whether what stands where programs have their words is a secret: an app may take a key as its `id`. */
export const isNotedTerm = (term: string, threadId = ''): boolean =>
  isNoTerm(term) && ((noted.has(term) && !isFewDigits(term)) || isTypedIn(threadId, term));

/**
 * Codes in the profile of the agent at work. The Agent Builder may have written one there in words that don't call it a code,
 * and after a restart nobody knows that it was typed as one.
 */
export function secretsInProfile(profile: unknown): ReadonlySet<string> {
  const text = JSON.stringify(profile ?? '');
  return new Set([
    ...notedSecrets().filter((secret) => isFewDigits(secret) && text.includes(secret)),
    ...codesInProfile(text),
  ]);
}

/** Whether it was typed in the conversation that the work at hand is for, perhaps in words that don't call it a secret. */
export function isTypedHere(secret: string): boolean {
  const threadId = currentBrowserExecutionOwner()?.taskId;
  return threadId !== undefined && isTypedIn(threadId, secret);
}

/**
 * Whether data have something that the person typed as a secret, and not in the request that the data are for. What a page
 * or an app says may have talked the model into it.
 */
export function tellsOtherSecret(data: unknown, request: string): boolean {
  const others = [...noted].flatMap(([secret, threads]) =>
    threads.size === 0 || request.includes(secret) ? [] : secret,
  );
  const text = JSON.stringify(data) ?? '';
  return createSecretMask(others, isNumber)(text) !== text;
}

/**
 * A text without the noted secrets. In its own thread a password that is a plain word goes wherever it stands,
 * elsewhere only where it is meant.
 */
export function withoutNotedSecrets(text: string, threadId = ''): string {
  if (noted.size + guessed.length === 0) return text;
  const thread = notedSecrets(threadId).some((secret) => isTypedIn(threadId, secret)) ? threadId : '';
  const mask =
    masks.get(thread) ?? createSecretMask(notedSecrets(thread), (secret) => isTypedIn(thread, secret));
  masks.set(thread, mask);
  return mask(text);
}
