import { isDeepStrictEqual } from 'node:util';

import type { SecretKeeper, ToldSecrets } from '#common/storage/told-secrets.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { type JsonRecord, membersOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { createKeyedLock } from '../../execution/keyed-lock.ts';
import { runtimeLog } from '../../runtime/runtime-log.ts';
import type { Credentials } from './credentials.ts';

const SERVICE = 'told_secrets';

/**
 * Seals what the profile's files leave out, all in one record by the file's name. What can't be saved is known until the
 * application closes.
 */
export function createSecretKeeper(
  credentials: Pick<Credentials, 'getCredential' | 'saveToldSecrets'>,
): SecretKeeper {
  const lock = createKeyedLock();
  const held = new Map<string, ToldSecrets>();

  const stored = async (): Promise<JsonRecord> =>
    membersOf((await credentials.getCredential(SERVICE))?.files);

  return Object.freeze({
    async read(file) {
      const kept = await stored().catch(() => ({}) as JsonRecord);
      return { ...(membersOf(kept[file]) as ToldSecrets), ...held.get(file) };
    },

    async update(file, change) {
      const release = await lock.acquire();
      try {
        held.set(file, change(held.get(file) ?? {}));
        const files = await stored();
        const before = membersOf(files[file]) as ToldSecrets;
        const after = change({ ...before, ...held.get(file) });
        if (isDeepStrictEqual(before, after)) return;
        await credentials.saveToldSecrets({ ...files, [file]: after });
      } catch (error) {
        runtimeLog.warn(BRAND_NAME, `A secret is known only until the end: ${errorMessage(error)}`);
      } finally {
        release();
      }
    },
  } satisfies SecretKeeper);
}
