import { matches, withoutAbsent } from '#shared/checks.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';

export interface DeviceInfo {
  readonly os: 'macos' | 'windows' | 'linux';
  readonly osVersion?: string;
}

const SYSTEMS = new Map<string, DeviceInfo['os']>([
  ['darwin', 'macos'],
  ['win32', 'windows'],
  ['linux', 'linux'],
]);

/** What the account page shows of a device. Nothing for a system that the service does not know. */
export function desktopDeviceInfo({
  platform = process.platform,
  env = process.env,
}: {
  platform?: string;
  env?: EnvironmentVariables;
} = {}): DeviceInfo | undefined {
  const os = SYSTEMS.get(platform);
  const version = env.ORVAN_DEVICE_OS_VERSION?.trim();
  const osVersion = matches(version, /^\d[\w.+-]{0,63}$/) ? version : undefined;
  return os && withoutAbsent({ os, osVersion });
}
