import { readFile, rm } from 'node:fs/promises';

import { atomicWriteJson } from '#common/storage/atomic-write.ts';
import { createFileQueue } from '#common/storage/file-queue.ts';
import { unlessMissing } from '#common/storage/unless-missing.ts';
import { isRecord, type JsonRecord } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import {
  type CredentialService,
  GLOBAL_SECURE_CREDENTIAL_SERVICES,
  SECURE_CREDENTIAL_SERVICES,
} from '#shared/processes/credentials.ts';
import { credentialItems } from './credential-items.ts';
import type { CredentialStore } from './credential-store.ts';

/** A file in which an earlier version, or a runtime without a host, kept secrets. */
export interface LegacyCredentialFile {
  readonly path: string;
  /** Whether the open profile owns the secrets in it that belong to one profile. */
  readonly ownsPersonal: boolean;
}

/**
 * Moves the secrets of such files into the store, once for each profile, before the first one is read or written.
 * A secret that the store already has is the newer one.
 */
export function withLegacyCredentials(
  store: CredentialStore,
  {
    currentProfileId,
    findFiles,
    isMovable,
  }: {
    readonly currentProfileId: () => string | null;
    readonly findFiles: () => Promise<readonly LegacyCredentialFile[]>;
    /** False for secrets that this build keeps elsewhere. */
    readonly isMovable: (service: CredentialService) => boolean;
  },
): CredentialStore {
  const moves = new Map<string | null, Promise<void>>();

  function moveOnce(): Promise<void> {
    const profileId = currentProfileId();
    const moving = moves.get(profileId) ?? moveAll();
    moves.set(profileId, moving);
    // The next one who needs a secret tries again.
    moving.catch(() => moves.delete(profileId));
    return moving;
  }

  async function moveAll(): Promise<void> {
    for (const file of await findFiles()) {
      const items = await readItems(file.path);
      const services = SECURE_CREDENTIAL_SERVICES.filter(
        (service) => items[service] && isMovable(service) && isOwned(file, service),
      );
      for (const service of services) {
        if (!(await store.has(service))) await store.set(service, items[service]);
      }
      await removeItems(file.path, services);
    }
  }

  return Object.freeze({
    ...store,
    async get(service) {
      await moveOnce();
      return store.get(service);
    },
    async set(service, value) {
      await moveOnce();
      await store.set(service, value);
    },
    async delete(service) {
      await moves.get(currentProfileId())?.catch(() => {});
      // Left in a file, the secret would come back with the next move.
      for (const file of await findFiles()) {
        if (isMovable(service) && isOwned(file, service)) await removeItems(file.path, [service]);
      }
      await store.delete(service);
    },
  } satisfies CredentialStore);
}

function isOwned({ ownsPersonal }: LegacyCredentialFile, service: CredentialService): boolean {
  return ownsPersonal || GLOBAL_SECURE_CREDENTIAL_SERVICES.has(service);
}

const queue = createFileQueue();

async function readItems(path: string): Promise<JsonRecord> {
  const document = parseJson((await unlessMissing(readFile(path, 'utf8'))) ?? '');
  return isRecord(document) ? credentialItems(document) : {};
}

/** Removes secrets from a file, which goes with its last one. */
function removeItems(path: string, services: readonly CredentialService[]): Promise<void> {
  return queue.run(path, async () => {
    const items = Object.entries(await readItems(path));
    const left = items.filter(([service]) => !services.some((moved) => moved === service));
    if (left.length === items.length) return;
    if (left.length) await atomicWriteJson(path, { version: 1, items: Object.fromEntries(left) });
    else await rm(path, { force: true });
  });
}
