import { join } from 'node:path';

import { UPDATE_SYSTEMS } from '#shared/installation/update-feed.ts';
import { readReleaseConfig } from '../../app/release-config.ts';
import type { Host } from '../../area.ts';
import { type AppUpdater, createAppUpdaterController } from './app-updater.ts';
import { createUpdateClient } from './update-client.ts';
import {
  directDesktopUpdateConfiguration,
  installationFolder,
  updateManagerOf,
} from './update-configuration.ts';
import { createUpdateInstaller } from './update-installer.ts';

type System = keyof typeof UPDATE_SYSTEMS;

/** The updater of this installation, whose update begins with the application's own end. */
export function createUpdates(
  host: Pick<Host, 'areas' | 'bridge' | 'installation' | 'settings' | 'shutDown' | 'quitting' | 'restart'>,
): AppUpdater {
  const { areas, bridge, installation, settings, shutDown, quitting, restart } = host;
  const { version, packaged } = installation;
  const platform = process.platform;
  const manager = updateManagerOf(installation, settings);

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
    onStatus(state) {
      const window = areas.windows.workspace.current;
      if (window) bridge.events.pushToWindow(window, 'orvan-app:update-status', state);
    },
    async beforeInstall() {
      // While nothing has been stopped yet, so that tabs which cannot be saved keep the application running.
      areas.tabs.saveTabs();
      await shutDown.shutDownDesktopApplication();
    },
    async afterInstallFailure() {
      if (!quitting()) return;
      process.exitCode = 1;
      await restart();
    },
  });
}
