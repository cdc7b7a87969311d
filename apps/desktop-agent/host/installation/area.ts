import type { AreaPreferences } from '../app/preferences/preference-keys.ts';
import type { Host, HostArea } from '../area.ts';
import type { InstalledApplication } from './contract.ts';
import { createDefaultBrowser } from './default-browser/create-default-browser.ts';
import { createFreshInstallation } from './fresh-installation/follow-profiles.ts';
import { createUpdates } from './updates/updates.ts';

export const preferences = {
  texts: { defaultBrowserPromptState: {}, defaultBrowserRewardNotices: {} },
} satisfies AreaPreferences;

export function create(host: Host): HostArea<InstalledApplication> {
  const { mainIpc } = host.bridge;
  const freshInstallation = createFreshInstallation(host);
  const updates = createUpdates(host, () => freshInstallation.onboarding);
  const defaultBrowser = createDefaultBrowser(host);

  return {
    service: {
      directInstallationConfirmed: () => freshInstallation.onboarding !== null,
      updaterState: updates.getState,
    },
    profileMembers: [freshInstallation],
    profileActivated: defaultBrowser.profileActivated,
    connect() {
      mainIpc.handle('orvan-app:check-updates', updates.check);
      mainIpc.handle('orvan-app:install-update', updates.install);
      defaultBrowser.connect();
    },
    answers: {
      'orvan-default-browser:read-status': async () => ({ status: await defaultBrowser.status() }),
    },
    start: {
      afterPage: [
        { run: updates.start, warning: 'Updates are not checked automatically.' },
        { run: defaultBrowser.start },
      ],
    },
    stop() {
      updates.stop();
      defaultBrowser.stop();
    },
  };
}
