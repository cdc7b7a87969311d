// What people write in their own words and keep, such as an agent's instructions, may hold a password that is wanted
// there, and some addresses open nothing without the key in them. The file has a mark in its place, and the secret itself
// lies sealed elsewhere.
import { randomBytes } from 'node:crypto';
import { relative } from 'node:path';

import { mapTexts, replaceToldSecrets } from '#shared/secrets/hide-secrets.ts';
import {
  mapMembers,
  replaceAddressSecrets,
  withoutSecretParameters,
} from '#shared/secrets/secret-parameters.ts';

/** The secrets for which marks stand in a text, by the ids in the marks. */
export type ToldSecrets = Readonly<Record<string, string>>;

export interface SecretKeeper {
  read(file: string): Promise<ToldSecrets>;
  update(file: string, change: (kept: ToldSecrets) => ToldSecrets): Promise<void>;
}

/** Where a document has its secrets. Words may have addresses among them. */
export type SecretPlaces = 'words' | 'addresses';
/** Replaces the secrets in a document of which only a part is to be searched. `kept` are those that its file had. */
export type ReplaceSecrets<Document> = (
  document: Document,
  standIn: (secret: string) => string,
  kept: readonly string[],
) => Document;

export const replaceInWords: typeof replaceToldSecrets = (value, standIn, kept) =>
  replaceToldSecrets(replaceAddressSecrets(value, standIn), standIn, kept);
const REPLACE: Record<SecretPlaces, typeof replaceToldSecrets> = {
  words: replaceInWords,
  addresses: replaceAddressSecrets,
};
const MARK = /\[redacted:([\da-f]{16})\]/g;

const keepers = new Map<string, SecretKeeper>();
/** Files with marks, so that no other touches the protected storage. */
const markedFiles = new Set<string>();

/** Says who keeps the secrets of a profile's folder. Whoever opens the profile does. */
export function keepSecretsOf(folder: string, keeper: SecretKeeper): () => void {
  keepers.set(folder, keeper);
  return () => {
    if (keepers.get(folder) === keeper) keepers.delete(folder);
  };
}

function keeperOf(file: string) {
  for (const [folder, keeper] of keepers) {
    const name = relative(folder, file);
    if (!name.startsWith('..')) return { keeper, name };
  }
  return null;
}

/** A copy with marks for the secrets, and all of these. Those that are in `kept` keep their ids. */
export function markSecrets<Document>(
  document: Document,
  places: SecretPlaces | ReplaceSecrets<Document>,
  kept: ToldSecrets,
) {
  const ids = new Map(Object.entries(kept).map(([id, secret]) => [secret, id]));
  const secrets: Record<string, string> = {};
  const replace = typeof places === 'function' ? places : REPLACE[places];
  const marked = replace(
    document,
    (secret) => {
      // Its secret couldn't be had.
      if (secret.search(MARK) >= 0) return secret;
      const id = ids.get(secret) ?? randomBytes(8).toString('hex');
      ids.set(secret, id);
      secrets[id] = secret;
      return `[redacted:${id}]`;
    },
    Object.values(kept),
  );
  return { marked, secrets };
}

/** The text with secrets in place of their marks. A mark whose secret isn't among them stays. */
export const showSecrets = (text: string, secrets: ToldSecrets) =>
  text.replace(MARK, (mark, id) => secrets[id] ?? mark);

export const withoutMarks = (text: string) => text.replace(MARK, '');

/** Addresses as they open best when their secrets couldn't be had. Other texts are of no use in part. */
export function withoutLostSecrets<Value>(value: Value): Value {
  const change = (member: unknown): unknown => {
    if (typeof member !== 'string') return mapMembers(member, change);
    return withoutMarks(member) === member ? member : withoutSecretParameters(member);
  };
  return change(value) as Value;
}

/** The document as it was written. A mark whose secret can't be had now stays, and may come back another time. */
export async function withToldSecrets<Document>(file: string, document: Document): Promise<Document> {
  const known = idsIn(document).size > 0 && keeperOf(file);
  if (!known) return document;
  markedFiles.add(file);
  const secrets = await known.keeper.read(known.name);
  return mapTexts(document, (text) => showSecrets(text, secrets)) as Document;
}

/** Writes a document without its secrets, which are kept before and forgotten only after. */
export async function writeWithoutSecrets<Document>(
  file: string,
  document: Document,
  places: SecretPlaces | ReplaceSecrets<Document>,
  write: (document: Document) => Promise<void>,
): Promise<void> {
  const known = keeperOf(file);
  if (!known) return write(document);
  const { keeper, name } = known;
  const kept = markedFiles.has(file) ? await keeper.read(name) : {};
  const { marked: told, secrets } = markSecrets(document, places, kept);
  const used = idsIn(told);
  if (Object.keys(secrets).some((id) => !(id in kept)))
    await keeper.update(name, (all) => ({ ...all, ...secrets }));
  await write(told);
  if (Object.keys(kept).some((id) => !used.has(id))) {
    const stillUsed = (all: ToldSecrets) =>
      Object.fromEntries(Object.entries(all).filter(([id]) => used.has(id)));
    await keeper.update(name, stillUsed);
  }
  if (used.size > 0) markedFiles.add(file);
  else markedFiles.delete(file);
}

const idsIn = (document: unknown) =>
  new Set([...JSON.stringify(document).matchAll(MARK)].map(([, id]) => id));
