import { appendFile, mkdir, open, rename, rm, stat } from 'node:fs/promises';
import { dirname } from 'node:path';

import { parseJson } from '#shared/parse-json.ts';
import { createFileQueue } from '../storage/file-queue.ts';
import { unlessMissing } from '../storage/unless-missing.ts';

export interface RotationLimits {
  maximumBytes: number;
  archiveCount: number;
}

export const DEFAULT_ROTATION: RotationLimits = { maximumBytes: 5 * 1024 * 1024, archiveCount: 2 };
const MAXIMUM_TAIL_BYTES = 1024 * 1024;
const LINE_FEED = 0x0a;

const queue = createFileQueue();

/** Adds one JSON line. A file that would grow past its limit first becomes the newest archive beside it. */
export function appendLogLine(file: string, entry: object, limits = DEFAULT_ROTATION): Promise<void> {
  const line = `${JSON.stringify(entry)}\n`;
  return queue.run(file, async () => {
    await mkdir(dirname(file), { recursive: true });
    const { size } = (await unlessMissing(stat(file))) ?? { size: 0 };
    if (size + Buffer.byteLength(line) > limits.maximumBytes) {
      await rotate(file, limits.archiveCount);
    }
    await appendFile(file, line, { mode: 0o600 });
  });
}

export function deleteLog(file: string, { archiveCount } = DEFAULT_ROTATION): Promise<void> {
  const archives = Array.from({ length: archiveCount }, (_, index) => archive(file, index + 1));
  return queue.run(file, async () => {
    await Promise.all([file, ...archives].map((path) => rm(path, { force: true })));
  });
}

/** The newest entries, oldest first, reaching back into the archives while there are too few. */
export async function readLogEnd<Entry>(
  file: string,
  limit: number,
  { archiveCount } = DEFAULT_ROTATION,
): Promise<Entry[]> {
  let entries = await readFileEnd<Entry>(file, limit);
  for (let index = 1; index <= archiveCount && entries.length < limit; index++) {
    entries = [...(await readFileEnd<Entry>(archive(file, index), limit - entries.length)), ...entries];
  }
  return entries;
}

async function readFileEnd<Entry>(file: string, limit: number): Promise<Entry[]> {
  const lines = await readTail(file).catch(() => '');
  const entries = lines.split('\n').filter(Boolean).slice(-limit).map(parseJson);
  return entries.filter((entry) => entry !== undefined) as Entry[];
}

/** The text of the last whole lines. */
async function readTail(file: string): Promise<string> {
  const handle = await open(file, 'r');
  try {
    const { size } = await handle.stat();
    const start = Math.max(0, size - MAXIMUM_TAIL_BYTES);
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(size - start), 0, size - start, start);
    const firstLine = start > 0 ? buffer.indexOf(LINE_FEED) + 1 : 0;
    return buffer.toString('utf8', firstLine, bytesRead);
  } finally {
    await handle.close();
  }
}

async function rotate(file: string, archiveCount: number): Promise<void> {
  await rm(archive(file, archiveCount), { force: true });
  for (let index = archiveCount - 1; index >= 1; index--) {
    await unlessMissing(rename(archive(file, index), archive(file, index + 1)));
  }
  await unlessMissing(rename(file, archive(file, 1)));
}

const archive = (file: string, index: number) => `${file}.${index}`;
