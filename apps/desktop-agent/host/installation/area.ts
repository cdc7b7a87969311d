import type { Host, HostArea } from '../area.ts';
import type { InstalledApplication } from './contract.ts';
import { createDefaultBrowser } from './default-browser/create-default-browser.ts';
import { createFreshInstallation } from './fresh-installation/follow-profiles.ts';
import { createLaunchAtLogin } from './login/launch-at-login.ts';
import { createUpdates } from './updates/updates.ts';

export function create(host: Host): HostArea<InstalledApplication> {
  const { mainIpc } = host.bridge;
  const freshInstallation = createFreshInstallation(host);
  const updates = createUpdates(host, () => freshInstallation.onboarding);
  const defaultBrowser = createDefaultBrowser(host);
  const launchAtLogin = createLaunchAtLogin({
    loginItem: host.shell.system.loginItem,
    platform: process.platform,
    packaged: host.installation.packaged,
    ...host.settings,
  });

  /** Has the system start the application at login, once in the life of an installation. */
  async function setUpLaunchAtLogin(): Promise<void> {
    const { error, ok, message } = await launchAtLogin.initialize();
    if (error || ok === false) throw new Error(message);
  }

  return {
    service: {
      directInstallationConfirmed: () => freshInstallation.onboarding !== null,
      updaterState: updates.getState,
    },
    profileMembers: [freshInstallation],
    profileActivated: defaultBrowser.profileActivated,
    connect() {
      mainIpc.handle('orvan-app:check-updates', updates.check);
      mainIpc.handle('orvan-app:install-update', async () => {
        const state = updates.getState();
        const mayInstall = state.status !== 'ready' || (await host.areas.windows.mayQuit());
        return mayInstall ? updates.install() : { ok: false, state };
      });
      mainIpc.handle('orvan-startup:status', launchAtLogin.status);
      mainIpc.handle('orvan-startup:set-enabled', (_caller, enabled) => launchAtLogin.setEnabled(enabled));
      defaultBrowser.connect();
    },
    answers: {
      'orvan-default-browser:read-status': async () => ({ status: await defaultBrowser.status() }),
    },
    start: {
      afterPage: [
        {
          run: setUpLaunchAtLogin,
          warning: 'Launch at login setup is unavailable; it can be changed in App preferences.',
        },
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
