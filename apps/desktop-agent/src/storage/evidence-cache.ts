import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import {
  readVersionedStore,
  type VersionedStoreOptions,
  writeVersionedStore,
} from '#common/storage/versioned-store.ts';
import { withoutAddressSecrets } from '#shared/secrets/secret-parameters.ts';
import type { EvidenceCache } from '#shared/turns/execution.ts';
import { storedForm } from '../turns/redaction/task-history-entry.ts';
import { validateThreadId } from '../turns/thread/thread-id.ts';

const store: VersionedStoreOptions<{ evidence: EvidenceCache | null }> = {
  version: 1,
  holds: null,
  createDefault: () => ({ evidence: null }),
  // Reads an early file, which held the bare evidence.
  migrate: (document) => ('evidence' in document ? document : { evidence: document }),
  validate: ({ evidence }) => {
    if (typeof evidence !== 'object') throw new Error('Evidence cache must be an object.');
  },
};

/** What the last turn of the thread saw, or of the profile when no thread is named. */
export async function readEvidenceCache(
  profileFolder: string,
  threadId?: string,
): Promise<EvidenceCache | null> {
  return (await readVersionedStore(evidenceFile(profileFolder, threadId), store)).evidence;
}

/** Keeps what a task saw. On the disk it has no secrets that a page showed. */
export async function writeEvidenceCache(
  profileFolder: string,
  evidence: EvidenceCache | null | undefined,
  threadId?: string,
): Promise<EvidenceCache | null> {
  const file = evidenceFile(profileFolder, threadId);
  if (typeof evidence !== 'object' || evidence === null) return null;
  const told = storedForm(withoutAddressSecrets(evidence), threadId);
  const stored = { ...told, cachedAt: new Date().toISOString() };
  return (await writeVersionedStore(file, { evidence: stored }, store)).evidence;
}

export async function clearEvidenceCache(profileFolder: string, threadId?: string): Promise<void> {
  await rm(evidenceFile(profileFolder, threadId), { force: true });
}

/** Forgets what tasks saw: of all threads and of the profile. */
export async function clearAllEvidence(profileFolder: string): Promise<void> {
  await clearEvidenceCache(profileFolder);
  await rm(threadFolder(profileFolder), { recursive: true, force: true, maxRetries: 3 });
}

const threadFolder = (profileFolder: string) => join(profileFolder, 'data', 'evidence-cache');

function evidenceFile(profileFolder: string, threadId?: string): string {
  if (!threadId) return join(profileFolder, 'data', 'evidence-cache.local.json');
  const id = validateThreadId(threadId, 'Invalid evidence thread id.');
  return join(threadFolder(profileFolder), `${id}.json`);
}
