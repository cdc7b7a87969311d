// What the two stores of a profile's form details have in common: small JSON files with sealed parts.
import { readFile } from 'node:fs/promises';

import { createFileQueue } from '#common/storage/file-queue.ts';
import { errorCode } from '#shared/coded-error.ts';
import { isUnreadable } from '../../profile/credentials/secure-storage-error.ts';

/** The protected storage, as far as these stores need it. */
export interface Sealing {
  encrypt(text: string): Promise<Uint8Array>;
  decrypt(sealed: Uint8Array): Promise<string>;
}

/** Stores are made anew for each use, so their changes queue up here: one file's go one after the other. */
export const fileChanges = createFileQueue();

/**
 * What a file holds as JSON; undefined when it isn't there. Fails for one that is no JSON: it may hold what nobody
 * should overwrite.
 */
export async function readJsonFile(file: string): Promise<unknown> {
  try {
    return JSON.parse(await readFile(file, 'utf8'));
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}

export async function seal({ encrypt }: Sealing, value: unknown): Promise<string> {
  return Buffer.from(await encrypt(JSON.stringify(value))).toString('base64');
}

/** Undefined for what nobody can open any more, as its key is gone. */
export async function unseal({ decrypt }: Sealing, sealed: unknown): Promise<unknown> {
  try {
    return JSON.parse(await decrypt(Buffer.from(String(sealed), 'base64')));
  } catch (error) {
    if (isUnreadable(error)) return undefined;
    throw error;
  }
}
