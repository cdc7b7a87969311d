// Files of another browser, which may grow, be replaced or be a link while they are read. They are opened once,
// checked, and from then on read only through the open file.
import { constants } from 'node:fs';
import { type FileHandle, lstat, open } from 'node:fs/promises';

import { codedError } from '#shared/coded-error.ts';

export interface OpenOptions {
  /** Refuses a link anywhere in the path, where the system can; else only in its last part. */
  readonly noFollowAll?: boolean | undefined;
}

const CHUNK_BYTES = 64 * 1024;
/** macOS refuses it together with O_NOFOLLOW, and Node has no name for it. */
const O_NOFOLLOW_ANY = 0x20000000;

/** Opens a regular file of at most `budget` bytes. */
export async function openImportFile(
  path: string,
  budget: number,
  { noFollowAll }: OpenOptions = {},
): Promise<FileHandle> {
  if (!Number.isSafeInteger(budget) || budget < 0) throw overBudget();
  const noFollow =
    noFollowAll && process.platform === 'darwin' ? O_NOFOLLOW_ANY : (constants.O_NOFOLLOW ?? 0);

  const named = await lstat(path, { bigint: true });
  if (named.isSymbolicLink()) throw codedError('ELOOP', 'Browser source must not be a symbolic link.');
  if (!named.isFile()) throw notAFile();
  const file = await open(path, constants.O_RDONLY | noFollow | (constants.O_NONBLOCK ?? 0));
  try {
    const opened = await file.stat({ bigint: true });
    if (opened.dev !== named.dev || opened.ino !== named.ino) {
      throw codedError('ESTALE', 'Browser source changed before it could be opened.');
    }
    if (!opened.isFile()) throw notAFile();
    if (opened.size > budget) throw overBudget();
    return file;
  } catch (error) {
    await file.close();
    throw error;
  }
}

export async function readImportFile(path: string, budget: number, options?: OpenOptions): Promise<Buffer> {
  const file = await openImportFile(path, budget, options);
  try {
    const chunks: Buffer[] = [];
    for await (const chunk of readChunks(file, budget)) chunks.push(Buffer.from(chunk));
    return Buffer.concat(chunks);
  } finally {
    await file.close();
  }
}

/** Copies the open file into a new one that only its owner may read, and tells how many bytes that were. */
export async function copyImportFile(file: FileHandle, destination: string, budget: number): Promise<number> {
  const copy = await open(destination, 'wx', 0o600);
  try {
    let copied = 0;
    for await (const chunk of readChunks(file, budget)) {
      await copy.appendFile(chunk);
      copied += chunk.length;
    }
    return copied;
  } finally {
    await copy.close();
  }
}

/** Every chunk is overwritten by the next. */
async function* readChunks(file: FileHandle, budget: number): AsyncGenerator<Buffer> {
  const buffer = Buffer.alloc(CHUNK_BYTES);
  try {
    for (let position = 0; ; ) {
      // One byte more than is allowed shows that the file has grown.
      const wanted = Math.min(CHUNK_BYTES, budget - position + 1);
      const { bytesRead } = await file.read(buffer, 0, wanted, position);
      if (bytesRead === 0) return;
      position += bytesRead;
      if (position > budget) throw overBudget();
      yield buffer.subarray(0, bytesRead);
    }
  } finally {
    buffer.fill(0);
  }
}

const overBudget = () => codedError('EFBIG', 'Browser source exceeds the import budget.');
const notAFile = () => codedError('ENOTFILE', 'Browser source is not a regular file.');
