import { randomUUID } from 'node:crypto';
import { readdir } from 'node:fs/promises';
import { join, resolve } from 'node:path';

import { isLocalProfileId, localProfileId } from '#common/local-profile.ts';
import { type Found, updateVersionedStore } from '#common/storage/versioned-store.ts';
import { isRandomUuid } from '#shared/checks.ts';
import { readLegacyOwner } from './legacy-profile.ts';

/** Which installation this is, also before any account knows the device, and which profile it opens. */
export interface LocalInstallation {
  readonly installationId: string;
  readonly profileId: string;
}

interface Stored {
  installationId: string | null;
  profileId: string | null;
}

const STORE = {
  version: 1,
  holds: null,
  createDefault: (): Stored => ({ installationId: null, profileId: null }),
  migrate: ({ installationId, profileId }: Found<Stored>): Stored => ({
    installationId: normaliseInstallationId(installationId),
    profileId: isLocalProfileId(profileId) ? profileId : null,
  }),
};

/**
 * Reads which installation this is; the first start makes it one. Calls at the same time get the same answer, as
 * updates of one file follow each other.
 */
export async function getOrCreateLocalInstallation(baseRootDir: string): Promise<LocalInstallation> {
  const root = resolve(baseRootDir);
  const file = join(root, 'data', 'local-installation.json');
  let installation: LocalInstallation | undefined;
  await updateVersionedStore(file, STORE, async (stored) => {
    const installationId = stored.installationId ?? randomUUID();
    const profileId = stored.profileId ?? (await findProfile(root)) ?? localProfileId(installationId);
    installation = { installationId, profileId };
    return installation;
  });
  return installation!;
}

/** The profile of an installation whose record was lost. */
async function findProfile(root: string): Promise<string | null> {
  const legacyOwner = await readLegacyOwner(root);
  if (isLocalProfileId(legacyOwner)) return legacyOwner;
  const entries = await readdir(join(root, 'profiles'), { withFileTypes: true }).catch(() => []);
  const profiles = entries.flatMap((one) =>
    one.isDirectory() && isLocalProfileId(one.name) ? one.name : [],
  );
  if (profiles.length === 1) return profiles[0]!;
  const used = await Promise.all(profiles.map((name) => isUsed(join(root, 'profiles', name))));
  const [profile = null, ...others] = profiles.filter((_, at) => used[at]);
  return others.length === 0 ? profile : null;
}

/**
 * Whether a profile has been used. In a folder that was moved, a start first makes another one, and writes
 * nothing but defaults there.
 */
async function isUsed(profile: string): Promise<boolean> {
  const names = await readdir(profile, { recursive: true });
  return names.some((name) => !/^(?:data|data[\\/]ui-preferences\.json.*)$/.test(name));
}

function normaliseInstallationId(value: unknown): string | null {
  const id = String(value ?? '')
    .trim()
    .toLowerCase();
  return isRandomUuid(id) ? id : null;
}
