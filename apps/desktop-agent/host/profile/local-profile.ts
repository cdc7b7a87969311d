import { join } from 'node:path';

import { isLocalProfileId, localProfileRoot, persistentBrowserPartition } from '#common/local-profile.ts';

export interface ProfileFolder {
  readonly id: string;
  readonly root: string;
  /** Every store of the profile lies in it. */
  readonly data: string;
}

/** A part of the host that keeps something for each profile. */
export interface ProfileMember {
  /** Another profile is about to take over. An error keeps the present one. */
  leave?(): void;
  /** Opens what it keeps for the profile, in place of the last one's. */
  enter?(profile: ProfileFolder): void;
}

/**
 * The profile that the host works for. Services ask for stores when they need them and never hold on to one: a
 * switch replaces them all, in one go that nothing can see half done.
 */
export interface LocalProfile {
  readonly activeLocalProfileId: string | null;
  activeProfileRoot(): string;
  /** Where the profile's pages keep their cookies and storage. */
  activeBrowserPartition(): string;
  activateLocalProfile(profileId: unknown): void;
}

export function createLocalProfile(
  runtimeFolder: string,
  members: () => readonly ProfileMember[],
): LocalProfile {
  let activeId: string | null = null;
  let complete = false;

  function activateLocalProfile(profileId: unknown): void {
    if (!isLocalProfileId(profileId)) throw new Error('The local account profile is invalid.');
    // A restarted runtime asks again: the stores stay, or their files would get a second writer.
    if (profileId === activeId && complete) return;
    if (activeId) for (const member of members()) member.leave?.();

    activeId = profileId;
    complete = false;
    const root = activeProfileRoot();
    for (const member of members()) member.enter?.({ id: profileId, root, data: join(root, 'data') });
    complete = true;
  }

  function activeProfileRoot(): string {
    return localProfileRoot(runtimeFolder, checkedId());
  }

  function checkedId(): string {
    if (!activeId) throw new Error('The local account profile is not active.');
    return activeId;
  }

  return Object.freeze({
    get activeLocalProfileId() {
      return activeId;
    },
    activeProfileRoot,
    activeBrowserPartition: () => persistentBrowserPartition(checkedId()),
    activateLocalProfile,
  });
}
