import { access, readFile, rename } from 'node:fs/promises';
import { basename } from 'node:path';

import { codedError, errorCode } from '#shared/coded-error.ts';
import type { PersonalData } from '#shared/damaged-data.ts';
import { parseJson } from '#shared/parse-json.ts';
import { atomicWrite, atomicWriteJson } from './atomic-write.ts';
import { reportDamage } from './damage-reports.ts';
import { createFileQueue } from './file-queue.ts';
import { keepCopy, takeCopy } from './second-copy.ts';
import { STORE_TOO_NEW } from './storage-trouble.ts';
import {
  type ReplaceSecrets,
  type SecretPlaces,
  withToldSecrets,
  writeWithoutSecrets,
} from './told-secrets.ts';
import { unlessMissing } from './unless-missing.ts';

/** One constant per store, passed to every call. */
export interface VersionedStoreOptions<Document extends object> {
  /** The current schema version, at least 1. */
  version: number;
  /** What the person misses when the file is damaged. Null for what can be had again. */
  holds: PersonalData | null;
  /** The document of a store that has no file yet. */
  createDefault?: () => Document;
  /** Brings a stored document to the current version. Also called for current ones, so it may tidy them. */
  migrate?: (document: Found<Document>, storedVersion: number) => object;
  /** The file alone holds all of it, and the person could not have it again: a copy stands in when it is damaged. */
  keepsCopy?: boolean;
  /** The person's own words, or addresses, have secrets there that are wanted: these are kept apart from the file. */
  secretsIn?: SecretPlaces | ReplaceSecrets<Stored<Document>>;
  /** Throws to refuse a document. */
  validate?: (document: Stored<Document>) => void;
}

export type Stored<Document> = Document & { version: number };

/** What a file holds: members that its store knows, with values that are still to be checked. */
export type Found<Document> = { readonly [Name in keyof Document | 'version']?: unknown };

const queue = createFileQueue();

/** Reads a store's document. Never writes the file, but may set a damaged one aside. */
export async function readVersionedStore<Document extends object>(
  file: string,
  options: VersionedStoreOptions<Document>,
): Promise<Stored<Document>> {
  checkVersion(options);
  const document = await load(file, options);
  // A write may have replaced the damaged file meanwhile, so it is looked at again when no write can run.
  const found = document ?? (await queue.run(file, () => loadOrStartAfresh(file, options)));
  return options.secretsIn ? withToldSecrets(file, found) : found;
}

/** Replaces the whole document and returns it as written. */
export async function writeVersionedStore<Document extends object>(
  file: string,
  value: Document,
  options: VersionedStoreOptions<Document>,
): Promise<Stored<Document>> {
  checkVersion(options);
  return queue.run(file, () => save(file, value, options));
}

/** Hands the current document to `update` and writes what it returns. Updates of one file never overlap. */
export async function updateVersionedStore<Document extends object>(
  file: string,
  options: VersionedStoreOptions<Document>,
  update: (document: Stored<Document>) => Document | Promise<Document>,
): Promise<Stored<Document>> {
  checkVersion(options);
  return queue.run(file, async () => {
    const found = await loadOrStartAfresh(file, options);
    const next = await update(options.secretsIn ? await withToldSecrets(file, found) : found);
    if (!isObject(next)) throw new Error('Store update must return an object.');
    return save(file, next, options);
  });
}

async function save<Document extends object>(
  file: string,
  value: Document,
  options: VersionedStoreOptions<Document>,
): Promise<Stored<Document>> {
  const document = stamp(structuredClone(value), options);
  options.validate?.(document);
  const write = async (written: object) => {
    await atomicWriteJson(file, written);
    if (options.keepsCopy) await keepCopy(file);
  };
  const { secretsIn } = options;
  await (secretsIn ? writeWithoutSecrets(file, document, secretsIn, write) : write(document));
  return document;
}

async function loadOrStartAfresh<Document extends object>(
  file: string,
  options: VersionedStoreOptions<Document>,
): Promise<Stored<Document>> {
  const document = await load(file, options);
  if (document) return document;
  return (await setAside(file, options)) ? loadOrStartAfresh(file, options) : createDefault(options);
}

/** Null for a damaged file. */
async function load<Document extends object>(
  file: string,
  options: VersionedStoreOptions<Document>,
): Promise<Stored<Document> | null> {
  const bytes = await unlessMissing(readFile(file));
  if (!bytes) return createDefault(options);

  const found = parseJson(bytes.toString());
  if (!isObject(found)) return null;

  const { version } = options;
  const storedVersion = Number(found.version || 0);
  if (storedVersion > version) {
    const message = `Store version ${storedVersion} is newer than supported version ${version}.`;
    throw codedError(STORE_TOO_NEW, message);
  }
  if (storedVersion < version) return loadOlder(file, bytes, found, storedVersion, options);
  try {
    return bringUpToDate(found, storedVersion, options);
  } catch {
    return null;
  }
}

async function loadOlder<Document extends object>(
  file: string,
  bytes: Uint8Array,
  found: Record<string, unknown>,
  storedVersion: number,
  options: VersionedStoreOptions<Document>,
): Promise<Stored<Document>> {
  const { version } = options;
  try {
    await backUpOnce(`${file}.backup-v${storedVersion}-to-v${version}`, bytes);
    return bringUpToDate(found, storedVersion, options);
  } catch (cause) {
    throw new Error(
      `Store migration from version ${storedVersion} to ${version} failed. The original data was preserved.`,
      { cause },
    );
  }
}

function bringUpToDate<Document extends object>(
  found: Record<string, unknown>,
  storedVersion: number,
  options: VersionedStoreOptions<Document>,
): Stored<Document> {
  const migrated = options.migrate ? options.migrate(found as Found<Document>, storedVersion) : found;
  if (!isObject(migrated)) throw new Error('Store migration must return an object.');
  // What the file holds is the store's own affair: its `migrate` and `validate` answer for the type.
  const document = stamp(migrated as Document, options);
  options.validate?.(document);
  return document;
}

function createDefault<Document extends object>(options: VersionedStoreOptions<Document>): Stored<Document> {
  const document = options.createDefault?.() ?? ({} as Document);
  return stamp(structuredClone(document), options);
}

function stamp<Document extends object>(
  document: Document,
  { version }: VersionedStoreOptions<Document>,
): Stored<Document> {
  return Object.assign(document, { version });
}

function checkVersion({ version }: { version: number }): void {
  if (!Number.isInteger(version) || version < 1) throw new Error('A positive store version is required.');
}

function isObject(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null;
}

/** Keeps the bytes that were read: the file itself may already be a newer one. */
async function backUpOnce(backup: string, bytes: Uint8Array): Promise<void> {
  const exists = await access(backup).then(
    () => true,
    () => false,
  );
  if (!exists) await atomicWrite(backup, bytes);
}

/** Moves a damaged file out of the way of the next one. True when its copy has taken its place. */
async function setAside(file: string, { holds }: { holds: PersonalData | null }): Promise<boolean> {
  try {
    await rename(file, `${file}.corrupt-${Date.now()}`);
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
    return false;
  }
  console.debug(`Set aside a damaged file: ${basename(file)}`);
  if (takeCopy(file)) return true;
  if (holds) reportDamage(holds);
  return false;
}
