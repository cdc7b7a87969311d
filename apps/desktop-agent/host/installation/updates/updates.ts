import { join } from 'node:path';

import { errorMessage } from '#shared/coded-error.ts';
import type { UpdaterState } from '#shared/installation/contract.ts';
import { UPDATE_SYSTEMS } from '#shared/installation/update-feed.ts';
import { hostLog } from '../../app/host-log.ts';
import { readReleaseConfig } from '../../app/release-config.ts';
import type { Host } from '../../area.ts';
import type { InstallationOnboarding } from '../fresh-installation/installation-onboarding.ts';
import { type AppUpdater, createAppUpdaterController } from './app-updater.ts';
import { createUpdateClient } from './update-client.ts';
import {
  directDesktopUpdateConfiguration,
  installationFolder,
  updateManagerOf,
} from './update-configuration.ts';
import { createUpdateInstaller } from './update-installer.ts';

type System = keyof typeof UPDATE_SYSTEMS;

/** The updater of this installation. */
export function createUpdates(
  host: Pick<Host, 'areas' | 'bridge' | 'installation' | 'settings' | 'shutDown' | 'quitting' | 'restart'>,
  onboarding: () => InstallationOnboarding | null,
): AppUpdater {
  const { areas, bridge, installation, settings, shutDown, quitting, restart } = host;
  const { version, packaged } = installation;
  const platform = process.platform;
  const manager = updateManagerOf(installation, settings);

  function publishAppUpdateStatus(state: UpdaterState): void {
    const window = areas.windows.workspace.current;
    if (window) bridge.events.pushToWindow(window, 'orvan-app:update-status', state);
  }

  /**
   * Saves the tabs and stops what an update must not meet. Until the tabs are saved nothing has been stopped, and a
   * failure leaves the application as it was.
   */
  async function prepareForUpdateInstallation({ targetVersion }: { targetVersion: string | null }) {
    onboarding()?.prepareUpdate(targetVersion);
    areas.tabs.saveTabs();
    await shutDown.shutDownDesktopApplication();
  }

  async function recoverFromUpdateInstallationFailure(): Promise<void> {
    try {
      onboarding()?.cancelUpdate();
    } catch (error) {
      hostLog.warn(`The update stays noted as handed over: ${errorMessage(error)}`);
    }
    if (!quitting()) return;
    process.exitCode = 1;
    await restart();
  }

  return createAppUpdaterController({
    name: settings.orvanProductName,
    manager,
    configuration: directDesktopUpdateConfiguration({
      platform,
      packaged,
      manager,
      environment: settings.orvanEnvironment,
      releaseConfig: readReleaseConfig(installation),
    }),
    createUpdater: (configuration) =>
      createUpdateClient({
        configuration,
        system: UPDATE_SYSTEMS[platform as System],
        arch: process.arch,
        version,
        folder: join(settings.userDataFolder, 'updates'),
        installer: createUpdateInstaller(platform, installationFolder(installation, platform)),
        restart,
      }),
    onStatus: publishAppUpdateStatus,
    beforeInstall: prepareForUpdateInstallation,
    afterInstallFailure: recoverFromUpdateInstallationFailure,
  });
}
