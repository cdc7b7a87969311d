// A profile's list of recent downloads. Nothing here touches the downloaded files.
import { randomBytes } from 'node:crypto';

import { createFileQueue } from '#common/storage/file-queue.ts';
import {
  readVersionedStore,
  type VersionedStoreOptions,
  writeVersionedStore,
} from '#common/storage/versioned-store.ts';
import { type EveryMember, isOneOf, listOf, membersOf, textOf, type Unread } from '#shared/checks.ts';
import { DOWNLOAD_RECOVERIES, DOWNLOAD_STATES, type DownloadRecord } from '#shared/downloads/contract.ts';

const MOST_ENTRIES = 300;
const LONGEST_ID = 160;
const LONGEST_NAME = 255;
const LONGEST_PATH = 4_096;
const LONGEST_REASON = 5_000;

const STORE: VersionedStoreOptions<{ entries: unknown }> = {
  version: 1,
  holds: 'downloads',
  keepsCopy: true,
  createDefault: () => ({ entries: [] }),
};

/** A download with what another attempt needs after the next start. */
export interface KeptDownload extends DownloadRecord {
  /** Where the file was to go. Empty when `sourceUrl`, which has no secrets, would bring another file. */
  readonly retryFolder: string;
}

/** Operations run in the order they were asked for. */
export interface DownloadHistoryStore {
  /** False for a record without an id or a name. */
  upsert(record: DownloadRecord | KeptDownload): Promise<boolean>;
  /** The newest first. */
  list(limit?: number): Promise<readonly KeptDownload[]>;
  clear(): Promise<boolean>;
  remove(id: string): Promise<boolean>;
}

export function newDownloadId(): string {
  return `download-${Date.now().toString(36)}-${randomBytes(4).toString('hex')}`;
}

export function createDownloadHistoryStore(file: string): DownloadHistoryStore {
  const queue = createFileQueue();
  let entries: readonly KeptDownload[] | undefined;

  function withEntries<Result>(work: (known: readonly KeptDownload[]) => Promise<Result>): Promise<Result> {
    return queue.run(file, async () => {
      entries ??= await load(file);
      return work(entries);
    });
  }

  async function save(next: readonly KeptDownload[]): Promise<true> {
    entries = next;
    await writeVersionedStore(file, { entries }, STORE);
    return true;
  }

  async function upsert(given: DownloadRecord | KeptDownload): Promise<boolean> {
    const record = safeDownload(given);
    if (!record) return false;
    return withEntries(async (known) => {
      const before = known.find(({ id }) => id === record.id);
      entries = [record, ...known.filter((entry) => entry !== before)]
        .sort((one, other) => other.updatedAt.localeCompare(one.updatedAt))
        .slice(0, MOST_ENTRIES);
      // Progress alone is worth no write: after a restart it reads "interrupted" however far it got.
      return (before?.state === 'progressing' && record.state === 'progressing') || save(entries);
    });
  }

  return Object.freeze({
    upsert,
    list: (limit) => withEntries(async (known) => known.slice(0, Math.max(Number(limit) || MOST_ENTRIES, 1))),
    clear: () => withEntries(() => save([])),
    async remove(given) {
      const id = given.trim();
      if (id === '') return false;
      return withEntries(async (known) => {
        const kept = known.filter((entry) => entry.id !== id);
        return kept.length === known.length || save(kept);
      });
    },
  } satisfies DownloadHistoryStore);
}

/**
 * Reads the list. What was still running when the file was written has ended with that process, and so has
 * what it had got.
 */
async function load(file: string): Promise<KeptDownload[]> {
  const { entries } = await readVersionedStore(file, STORE);
  return listOf(entries)
    .flatMap((entry) => safeDownload(entry) ?? [])
    .map((entry) => {
      const wasRunning = entry.state === 'progressing';
      if (!wasRunning && !entry.recovery) return entry;
      const reason = wasRunning ? 'The browser was closed.' : entry.reason;
      const ended = { ...entry, state: 'interrupted', paused: false } as const;
      return entry.retryFolder
        ? { ...ended, reason, recovery: 'retry' }
        : { ...ended, reason: `${reason} Download it from its page again.`.trim(), recovery: '' };
    });
}

function safeDownload(value: unknown): KeptDownload | undefined {
  const given = membersOf(value as Unread<KeptDownload>);
  const cut = (text: unknown, longest: number) => textOf(text).trim().slice(0, longest);
  const count = (bytes: unknown) => (typeof bytes === 'number' && bytes > 0 ? bytes : 0);
  const id = cut(given.id, LONGEST_ID);
  const filename = cut(textOf(given.filename ?? 'Download').replaceAll(/[\r\n]/g, ' '), LONGEST_NAME);
  if (!id || !filename) return undefined;
  const state = isOneOf(given.state, DOWNLOAD_STATES) ? given.state : 'interrupted';
  return {
    id,
    filename,
    state,
    receivedBytes: count(given.receivedBytes),
    totalBytes: count(given.totalBytes),
    paused: state === 'progressing' && given.paused === true,
    reason: state === 'interrupted' ? cut(given.reason, LONGEST_REASON) : '',
    recovery: isOneOf(given.recovery, DOWNLOAD_RECOVERIES) ? given.recovery : '',
    savePath: state === 'completed' ? cut(given.savePath, LONGEST_PATH) : '',
    sourceUrl: /^https?:\/\//i.test(textOf(given.sourceUrl)) ? cut(given.sourceUrl, LONGEST_PATH) : '',
    retryFolder: textOf(given.sourceUrl).length > LONGEST_PATH ? '' : cut(given.retryFolder, LONGEST_PATH),
    updatedAt: textOf(given.updatedAt) || new Date().toISOString(),
  } satisfies EveryMember<Omit<KeptDownload, 'sourceId'>>;
}
