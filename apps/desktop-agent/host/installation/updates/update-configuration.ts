import { accessSync, constants, existsSync } from 'node:fs';
import { dirname, join } from 'node:path';

import { isOneOf, textOf } from '#shared/checks.ts';
import { UPDATE_CHANNELS, UPDATE_SYSTEMS, type UpdateChannel } from '#shared/installation/update-feed.ts';
import type { HostSettings } from '../../app/host-settings.ts';
import { type Installation, PACKAGE_FOLDER } from '../../app/installation.ts';
import type { ReleaseConfig } from '../../app/release-config.ts';

export interface UpdateConfiguration {
  /** The feed's address, without a slash at its end. */
  readonly url: string;
  readonly channel: UpdateChannel;
  /** Checks the signature of what the feed says. */
  readonly publicKey: string;
}

/** Who installs updates where the application may not do it itself. */
export type UpdateManager = 'microsoft-store' | 'mac-app-store' | 'packages' | 'administrator';

/** Where this build gets its updates, or null for one that does not update itself. */
export function directDesktopUpdateConfiguration(build: {
  readonly platform: NodeJS.Platform;
  readonly packaged: boolean;
  readonly manager: UpdateManager | null;
  readonly environment: HostSettings['orvanEnvironment'];
  readonly releaseConfig: ReleaseConfig;
}): UpdateConfiguration | null {
  const { platform, packaged, manager, environment, releaseConfig } = build;
  const isDirect = packaged && !manager && environment === 'production' && platform in UPDATE_SYSTEMS;
  const url = validPublicUpdateUrl(releaseConfig.updateUrl);
  const channel = textOf(releaseConfig.updateChannel).trim().toLowerCase();
  const publicKey = releaseConfig.configSigningPublicKey;
  if (!isDirect || !url || !isOneOf(channel, UPDATE_CHANNELS) || !publicKey) return null;
  return Object.freeze({ url, channel, publicKey });
}

/** The feed's address in one form, or null when it is none that a release may have. */
export function validPublicUpdateUrl(value: unknown): string | null {
  const url = URL.parse(textOf(value));
  if (url?.protocol !== 'https:' || url.username || url.password) return null;
  if (/[?#]/.test(url.href) || /\.(?:invalid|example)$/i.test(url.hostname)) return null;
  return url.href.replace(/\/$/, '');
}

export function updateManagerOf(
  installation: Installation,
  { isMacAppStore, isWindowsStore }: Pick<HostSettings, 'isMacAppStore' | 'isWindowsStore'>,
  platform: NodeJS.Platform = process.platform,
): UpdateManager | null {
  if (isWindowsStore) return 'microsoft-store';
  if (isMacAppStore) return 'mac-app-store';
  if (!installation.packaged || platform !== 'linux') return null;
  const folder = installationFolder(installation, platform);
  if (folder === PACKAGE_FOLDER && existsSync(PACKAGE_RECORD)) return 'packages';
  return canReplace(folder) ? null : 'administrator';
}

/** Where the system notes that its package of the application is installed. */
const PACKAGE_RECORD = '/var/lib/dpkg/info/orvanta.list';

/** What an update replaces as a whole. */
export function installationFolder({ resourcesFolder }: Installation, platform: NodeJS.Platform): string {
  const folder = dirname(resourcesFolder);
  // On macOS a bundle keeps everything in its folder `Contents`.
  return platform === 'darwin' ? dirname(folder) : folder;
}

function canReplace(folder: string): boolean {
  try {
    for (const path of [folder, join(folder, '..')]) accessSync(path, constants.W_OK);
    return true;
  } catch {
    return false;
  }
}
