import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';

import { isLocalProfileId, localProfileRoot } from '#common/local-profile.ts';
import { adoptLegacyProfile } from './legacy-profile.ts';

export interface LocalProfile {
  readonly profileId: string;
  readonly profileRoot: string;
}

/** Opens the profile's folder; the first profile ever opened also takes over what versions without profiles left. */
export async function initializeLocalProfile(baseRootDir: string, profileId: string): Promise<LocalProfile> {
  if (!isLocalProfileId(profileId)) throw new Error('A valid local profile is required.');
  const profileRoot = localProfileRoot(baseRootDir, profileId);
  await mkdir(join(profileRoot, 'data'), { recursive: true, mode: 0o700 });
  await adoptLegacyProfile(baseRootDir, { profileId, profileRoot });
  return { profileId, profileRoot };
}
