import { access, cp, readdir, readFile, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';

import { atomicWriteJson } from '#common/storage/atomic-write.ts';
import { isRecord, type JsonRecord } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import { CREDENTIALS_FILE } from './credentials/credential-items.ts';
import type { LocalProfile } from './local-profile.ts';

/** Files that stay where they are, for every profile. So do copies that were set aside under longer names. */
const GLOBAL_DATA_FILES = [
  CREDENTIALS_FILE,
  'credentials.secure.json',
  'remote-desktop-config.local.json',
  'local-installation.json',
];
const GLOBAL_CREDENTIAL_SERVICES = new Set(['orvan_broker', 'orvan_installation']);

/** The profile that received the data of the time before profiles, if any did. */
export async function readLegacyOwner(baseRootDir: string): Promise<unknown> {
  return (await readRecord(migrationFile(baseRootDir)))?.legacyAssignedTo;
}

/** Copies that data into the profile, once and for one profile only. Stopped half way, it goes on at the next start. */
export async function adoptLegacyProfile(
  baseRootDir: string,
  { profileId, profileRoot }: LocalProfile,
): Promise<void> {
  if (await readLegacyOwner(baseRootDir)) return;

  const data = join(baseRootDir, 'data');
  for (const name of await readdir(data).catch(() => [])) {
    if (!isGlobal(name)) await copyIfMissing(join(data, name), join(profileRoot, 'data', name));
  }
  await copyPersonalCredentials(join(data, CREDENTIALS_FILE), join(profileRoot, 'data', CREDENTIALS_FILE));
  await copyIfMissing(join(baseRootDir, 'browser-profile'), join(profileRoot, 'browser-profile'));
  await atomicWriteJson(migrationFile(baseRootDir), { version: 1, legacyAssignedTo: profileId });
}

function isGlobal(name: string): boolean {
  return GLOBAL_DATA_FILES.some((file) => name.startsWith(file));
}

function migrationFile(baseRootDir: string): string {
  return join(baseRootDir, 'local-profile-migration.json');
}

/**
 * Copies a file that isn't there yet. The copy gets its name only when it is whole, so that a crash leaves no half of
 * one to be taken for it.
 */
async function copyIfMissing(source: string, target: string): Promise<void> {
  if ((await exists(target)) || !(await exists(source))) return;
  const partial = `${target}.partial`;
  await rm(partial, { recursive: true, force: true });
  await cp(source, partial, { recursive: true });
  await rename(partial, target);
}

async function copyPersonalCredentials(source: string, target: string): Promise<void> {
  const legacy = await readRecord(source);
  if (!isRecord(legacy?.items)) return;
  const personal = Object.entries(legacy.items).filter(
    ([service]) => !GLOBAL_CREDENTIAL_SERVICES.has(service),
  );
  if (!personal.length) return;
  const newer = (await readRecord(target))?.items;
  const items = { ...Object.fromEntries(personal), ...(isRecord(newer) && newer) };
  await atomicWriteJson(target, { ...legacy, items });
}

async function readRecord(file: string): Promise<JsonRecord | null> {
  const value = parseJson(await readFile(file, 'utf8').catch(() => ''));
  return isRecord(value) ? value : null;
}

function exists(path: string): Promise<boolean> {
  return access(path).then(
    () => true,
    () => false,
  );
}
