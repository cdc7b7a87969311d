import { BRAND_NAME } from '#shared/brand-config.ts';
import type { AreaPreferences } from '../app/preferences/preference-keys.ts';
import type { Host, HostArea } from '../area.ts';
import type { InstalledApplication } from './contract.ts';
import { createFreshInstallation } from './fresh-installation/follow-profiles.ts';
import { createUpdates } from './updates/updates.ts';

export const preferences = {
  texts: { defaultBrowserPromptState: {}, defaultBrowserRewardNotices: {} },
} satisfies AreaPreferences;

export function create(host: Host): HostArea<InstalledApplication> {
  const { mainIpc } = host.bridge;
  const freshInstallation = createFreshInstallation(host);
  const updates = createUpdates(host, () => freshInstallation.onboarding);

  return {
    service: {
      directInstallationConfirmed: () => freshInstallation.onboarding !== null,
      updaterState: updates.getState,
    },
    profileMembers: [freshInstallation],
    connect() {
      mainIpc.handle('orvan-app:check-updates', updates.check);
      mainIpc.handle('orvan-app:install-update', updates.install);
    },
    answers: {
      'orvan-default-browser:read-status': () => ({
        status: {
          ok: true,
          available: false,
          isDefault: null,
          message: `${BRAND_NAME} cannot be the default browser on this computer.`,
        },
      }),
    },
    start: { afterPage: [{ run: updates.start, warning: 'Updates are not checked automatically.' }] },
    stop: updates.stop,
  };
}
