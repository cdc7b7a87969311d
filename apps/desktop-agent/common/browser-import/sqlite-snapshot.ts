// Another browser's database is never opened where it lies: a private copy is made, asked and deleted.
import { type FileHandle, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { codedError } from '#shared/coded-error.ts';
import { runnable } from '../bundles.ts';
import { unlessMissing } from '../storage/unless-missing.ts';
import { copyImportFile, type OpenOptions, openImportFile } from './source-file.ts';

export type SqlValue = string | number | null;
export type SqlRow = Readonly<Record<string, unknown>>;

export type SnapshotAnswer =
  | { readonly rows: readonly SqlRow[] }
  | { readonly rows?: undefined; readonly message: string; readonly code: string };

export interface SnapshotOptions extends OpenOptions {
  /** For the database and its log together. */
  readonly maxBytes?: number;
  /** Where the copy lies for as long as it is asked. */
  readonly tempRoot?: string;
}

const MAX_DATABASE_BYTES = 512 * 1024 * 1024;
const JOURNAL_HEADER_BYTES = 8;

export async function querySqliteSnapshot(
  database: string,
  sql: string,
  parameters: readonly SqlValue[] = [],
  { maxBytes = MAX_DATABASE_BYTES, tempRoot = tmpdir(), noFollowAll }: SnapshotOptions = {},
): Promise<readonly SqlRow[]> {
  const checkJournal = () => requireStableJournal(database, maxBytes, { noFollowAll });

  await checkJournal();
  const source = await openImportFile(database, maxBytes, { noFollowAll });
  let log: FileHandle | null = null;
  let folder: string | undefined;
  try {
    const before = await source.stat({ bigint: true });
    log = await unlessMissing(
      openImportFile(`${database}-wal`, maxBytes - Number(before.size), { noFollowAll }),
    );
    folder = await mkdtemp(join(tempRoot, 'orvan-browser-import-'));
    const snapshot = join(folder, 'snapshot.db');
    const copied = await copyImportFile(source, snapshot, maxBytes);
    if (log) await copyImportFile(log, `${snapshot}-wal`, maxBytes - copied);

    // A write may have begun and ended meanwhile, which mixes old and new pages in the copy.
    await checkJournal();
    const after = await source.stat({ bigint: true });
    const isUnchanged =
      after.size === before.size && after.mtimeNs === before.mtimeNs && after.ctimeNs === before.ctimeNs;
    if (!isUnchanged) throw sourceBusy();
    return await queryInWorker({ file: snapshot, sql, parameters });
  } finally {
    await source.close();
    await log?.close();
    if (folder) await rm(folder, { recursive: true, force: true, maxRetries: 3 });
  }
}

/** Refuses a database in the midst of a write: its journal then begins with something other than zeros. */
async function requireStableJournal(database: string, budget: number, options: OpenOptions): Promise<void> {
  const journal = await unlessMissing(openImportFile(`${database}-journal`, budget, options));
  if (!journal) return;
  const header = Buffer.alloc(JOURNAL_HEADER_BYTES);
  try {
    const { size } = await journal.stat();
    if (size === 0) return;
    const { bytesRead } = await journal.read(header, 0, JOURNAL_HEADER_BYTES, 0);
    if (bytesRead < JOURNAL_HEADER_BYTES || header.some((byte) => byte !== 0)) throw sourceBusy();
  } finally {
    header.fill(0);
    await journal.close();
  }
}

async function queryInWorker(workerData: {
  file: string;
  sql: string;
  parameters: readonly SqlValue[];
}): Promise<readonly SqlRow[]> {
  const worker = new Worker(runnable(new URL('./query-snapshot.worker.ts', import.meta.url)), { workerData });
  const { promise, resolve, reject } = Promise.withResolvers<SnapshotAnswer>();
  worker
    .once('message', resolve)
    .once('error', reject)
    .once('exit', () => reject(new Error('Browser history reader stopped before returning its result.')));
  try {
    const answer = await promise;
    if (!answer.rows) throw codedError(answer.code, answer.message);
    return answer.rows;
  } finally {
    await worker.terminate();
  }
}

const sourceBusy = () =>
  codedError('SQLITE_SOURCE_BUSY', 'Browser history is busy. Close the source browser and retry.');
