import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import type { RuntimeStartupStage } from '#shared/processes/startup.ts';
import type { HostedServices } from '../hosted/access/hosted-services.ts';
import { getOrCreateLocalInstallation } from '../hosted/local-installation.ts';
import { initializeLocalProfile, type LocalProfile } from '../hosted/local-profile.ts';
import type { ProfileIdentity } from './profile-services.ts';
import type { ProcessServices } from './services.ts';
import type { StartupControls } from './startup.ts';

type BootstrapServices = Pick<ProcessServices, 'baseRootDir' | 'embedded' | 'host' | 'hostRequests'>;

export interface BootstrapSteps {
  readonly createHostedServices: () => Promise<HostedServices>;
  readonly openServices: (profile: ProfileIdentity) => void;
}

/** Opens the profile. A step that succeeded is not repeated, so another attempt goes on where the last one failed. */
export function createBootstrap(
  { baseRootDir, embedded, host, hostRequests }: BootstrapServices,
  { createHostedServices, openServices }: BootstrapSteps,
): (controls: StartupControls) => Promise<void> {
  let localProfile: LocalProfile | undefined;
  let profileActivated = false;
  let hostedServices: HostedServices | undefined;
  let servicesOpened = false;

  return async function bootstrapRuntime({ starting }) {
    if (!localProfile) {
      enter('local_profile', 'Opening the local profile');
      localProfile = await openLocalProfile(baseRootDir);
    }
    const { profileId, profileRoot: rootDir } = localProfile;
    if (!profileActivated) {
      enter('profile_activation', 'Activating the local profile');
      await hostRequests.activateDesktopProfile(profileId);
      profileActivated = true;
    }
    if (!hostedServices) {
      enter('hosted_services', 'Preparing hosted services');
      hostedServices = await createHostedServices();
    }
    if (!servicesOpened) {
      openServices({ profileId, rootDir, hostedServices });
      servicesOpened = true;
    }

    function enter(stage: RuntimeStartupStage, message: string) {
      if (embedded) host.send({ type: 'orvan-runtime:startup-stage', stage });
      starting(stage, message);
    }
  };
}

async function openLocalProfile(baseRootDir: string): Promise<LocalProfile> {
  const { profileId } = await getOrCreateLocalInstallation(baseRootDir);
  const profile = await initializeLocalProfile(baseRootDir, profileId);
  // Secrets are filed under the profile, and their client reads this.
  const env: EnvironmentVariables = process.env;
  env.ORVAN_LOCAL_PROFILE_ID = profileId;
  return profile;
}
