import { hostLog } from '../../app/host-log.ts';
import type { Host } from '../../area.ts';
import type { ProfileFolder, ProfileMember } from '../../profile/local-profile.ts';
import { installationFolder, updateManagerOf } from '../updates/update-configuration.ts';
import {
  createInstallationOnboarding,
  directInstallationIdentity,
  type InstallationOnboarding,
} from './installation-onboarding.ts';

export interface FreshInstallation extends ProfileMember {
  /** Null where the application was not installed by the person, or nothing could be noted about it. */
  readonly onboarding: InstallationOnboarding | null;
}

/** Looks at this installation when the first profile opens, and welcomes each profile's person if it is new. */
export function createFreshInstallation(
  { installation, settings, preferences }: Pick<Host, 'installation' | 'settings' | 'preferences'>,
  platform: NodeJS.Platform = process.platform,
): FreshInstallation {
  let onboarding: InstallationOnboarding | null | undefined;

  function open(): InstallationOnboarding | null {
    if (!installation.packaged || updateManagerOf(installation, settings, platform)) return null;
    const identity = directInstallationIdentity({
      platform,
      folder: installationFolder(installation, platform),
    });
    const { userDataFolder } = settings;
    if (!identity) return null;
    return createInstallationOnboarding({ userDataFolder, identity, version: installation.version });
  }

  function enter({ data }: ProfileFolder): void {
    try {
      if (onboarding === undefined) {
        onboarding = null;
        onboarding = open();
      }
      onboarding?.applyProfile(data, preferences);
    } catch {
      // The next launch tries again.
      hostLog.warn('Installation onboarding state is unavailable.');
    }
  }

  return Object.freeze({
    get onboarding() {
      return onboarding ?? null;
    },
    enter,
  });
}
