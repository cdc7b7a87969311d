import { mkdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';

import type { FileRecord } from '#common/documents/saved-files.ts';
import { atomicWrite } from '#common/storage/atomic-write.ts';

/** The bytes of an upload, which come as they are or as strict base64. Null for anything else, or far too much. */
export function decodeUpload(content: unknown, limit: number): Buffer | null {
  if (content instanceof Uint8Array) return Buffer.from(content);
  if (typeof content !== 'string' || content.length > 4 * Math.ceil(limit / 3)) return null;
  const isStrict = content.length % 4 === 0 && /^[A-Za-z0-9+/]*={0,2}$/.test(content);
  return isStrict ? Buffer.from(content, 'base64') : null;
}

/** Writes whole or not at all, in a folder that only its owner can enter. */
export async function writePrivateFile(file: string, contents: string | Uint8Array): Promise<void> {
  await mkdir(dirname(file), { recursive: true, mode: 0o700 });
  await atomicWrite(file, contents);
}

/** Stores a file with its record. The bytes go first, so that no record ever names a file that isn't there yet. */
export async function storeFile(folder: string, record: FileRecord, bytes: Uint8Array): Promise<void> {
  const file = join(folder, `${record.id}${record.extension}`);
  await writePrivateFile(file, bytes);
  try {
    await writePrivateFile(join(folder, `${record.id}.json`), JSON.stringify(record));
  } catch (error) {
    await rm(file, { force: true });
    throw error;
  }
}
