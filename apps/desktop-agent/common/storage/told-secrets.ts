// What people write in their own words and keep, such as an agent's instructions, may hold a password that is wanted
// there. The file has a mark in its place, and the secret itself lies sealed elsewhere.
import { randomBytes } from 'node:crypto';
import { relative } from 'node:path';

import { mapTexts, replaceToldSecrets } from '#shared/secrets/hide-secrets.ts';

/** By the ids that stand in the marks. */
export type ToldSecrets = Readonly<Record<string, string>>;

export interface SecretKeeper {
  read(file: string): Promise<ToldSecrets>;
  update(file: string, change: (kept: ToldSecrets) => ToldSecrets): Promise<void>;
}

const MARK = /\[redacted:([\da-f]{16})\]/g;

const keepers = new Map<string, SecretKeeper>();
/** Files with marks, so that no other touches the protected storage. */
const marked = new Set<string>();

/** Whoever opens a profile says who keeps the secrets of its folder. */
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

/** The document as it was written. A mark whose secret can't be had now stays, and may come back another time. */
export async function withToldSecrets<Document>(file: string, document: Document): Promise<Document> {
  const known = idsIn(document).size > 0 && keeperOf(file);
  if (!known) return document;
  marked.add(file);
  const secrets = await known.keeper.read(known.name);
  return mapTexts(document, (text) => text.replace(MARK, (mark, id) => secrets[id] ?? mark)) as Document;
}

/** Writes a document without its secrets, which are kept before and forgotten only after. */
export async function writeWithoutSecrets<Document>(
  file: string,
  document: Document,
  write: (document: Document) => Promise<void>,
): Promise<void> {
  const known = keeperOf(file);
  if (!known) return write(document);
  const { keeper, name } = known;
  const kept = marked.has(file) ? await keeper.read(name) : {};
  const ids = new Map(Object.entries(kept).map(([id, secret]) => [secret, id]));
  const told = replaceToldSecrets(document, (secret) => {
    const id = ids.get(secret) ?? randomBytes(8).toString('hex');
    ids.set(secret, id);
    return `[redacted:${id}]`;
  });
  const used = idsIn(told);
  const added = [...ids].filter(([, id]) => !(id in kept)).map(([secret, id]) => [id, secret]);
  if (added.length > 0) await keeper.update(name, (all) => ({ ...all, ...Object.fromEntries(added) }));
  await write(told);
  if (Object.keys(kept).some((id) => !used.has(id))) {
    await keeper.update(name, (all) =>
      Object.fromEntries(Object.entries(all).filter(([id]) => used.has(id))),
    );
  }
  if (used.size > 0) marked.add(file);
  else marked.delete(file);
}

const idsIn = (document: unknown) =>
  new Set([...JSON.stringify(document).matchAll(MARK)].map(([, id]) => id));
