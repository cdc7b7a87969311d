import { join, resolve } from 'node:path';
import { sha256 } from './sha256.ts';

/** The id of the profile that belongs to an identity: the same on every machine, in host and runtime alike. */
export function localProfileId(identity: unknown): string {
  const text = String(identity || '')
    .normalize('NFKC')
    .trim();
  if (!text) throw new Error('A stable account identity is required for the local profile.');
  return `user_${sha256(text).slice(0, 24)}`;
}

export function isLocalProfileId(value: unknown): value is string {
  return typeof value === 'string' && /^user_[0-9a-f]{24}$/.test(value);
}

export function localProfileRoot(baseRootDir: string, profileId: string): string {
  return join(resolve(baseRootDir), 'profiles', checked(profileId));
}

/** Name of the browser storage that is kept on disk for the profile. */
export function persistentBrowserPartition(profileId: string): string {
  return `persist:orvan-${checked(profileId)}`;
}

/** An identifier becomes part of paths, so nothing else may pass for one. */
function checked(profileId: string): string {
  if (!isLocalProfileId(profileId)) throw new Error('Invalid local profile identifier.');
  return profileId;
}
