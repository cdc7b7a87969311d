import { release as operatingSystemVersion } from 'node:os';
import { join } from 'node:path';

import { HOST_CREDENTIAL_STORE } from '#shared/processes/credentials.ts';
import {
  type BuildSetting,
  ENVIRONMENT_FILE_VARIABLE,
  type EnvironmentVariables,
} from '#shared/processes/environment.ts';
import type { BrokerConfig } from '../app/development-broker.ts';
import type { HostSettings } from '../app/host-settings.ts';
import type { Installation } from '../app/installation.ts';
import type { ReleaseConfig } from '../app/release-config.ts';
import { runtimeDebugNamespaces } from '../app/runtime-debug-namespaces.ts';
import type { RuntimeStart } from './local-runtime.ts';

export interface RuntimeEnvironmentSources {
  readonly env: EnvironmentVariables;
  readonly installation: Installation;
  readonly settings: HostSettings;
  readonly release: ReleaseConfig;
  readonly broker: BrokerConfig;
  readonly dataFolder: string;
  /** Where page automation reaches the application's pages; empty when it is off. */
  readonly automationUrl: string;
  readonly directInstallationConfirmed: boolean;
}

/** Values that the build sets, unless the host's own environment says otherwise. */
const BUILD_VALUES = {
  ORVAN_CONFIG_SIGNING_PUBLIC_KEY: 'configSigningPublicKey',
  ORVAN_GITHUB_OAUTH_CLIENT_ID: 'githubOAuthClientId',
  ORVAN_GITHUB_OAUTH_CLIENT_SECRET: 'githubOAuthClientSecret',
  ORVAN_GOOGLE_OAUTH_MODE: 'googleOAuthMode',
  ORVAN_GOOGLE_CLOUD_OAUTH_CLIENT_ID: 'googleCloudOAuthClientId',
  ORVAN_GOOGLE_CLOUD_OAUTH_CLIENT_SECRET: 'googleCloudOAuthClientSecret',
  ORVAN_GOOGLE_CALENDAR_OAUTH_CLIENT_ID: 'googleCalendarOAuthClientId',
  ORVAN_GOOGLE_CALENDAR_OAUTH_CLIENT_SECRET: 'googleCalendarOAuthClientSecret',
  ORVAN_GOOGLE_WORKSPACE_OAUTH_CLIENT_ID: 'googleWorkspaceOAuthClientId',
  ORVAN_GOOGLE_WORKSPACE_OAUTH_CLIENT_SECRET: 'googleWorkspaceOAuthClientSecret',
} as const satisfies Record<BuildSetting, keyof ReleaseConfig>;

/** Everything the runtime is told when it starts. Some of it is secret: never to be printed. */
export function runtimeEnvironment(
  sources: RuntimeEnvironmentSources,
  { port, sessionToken }: RuntimeStart,
): EnvironmentVariables {
  const { env, installation, settings, release, broker } = sources;
  const { applicationFolder, packaged, version } = installation;
  return {
    ...env,
    ORVAN_EMBEDDED: '1',
    ORVAN_PORT: String(port),
    ORVAN_SESSION_TOKEN: sessionToken,
    ORVAN_DATA_DIR: sources.dataFolder,
    ORVAN_APP_ROOT: applicationFolder,
    ORVAN_DESKTOP_VERSION: version,
    ORVAN_DIRECT_INSTALLATION_CONFIRMED: flag(sources.directInstallationConfirmed),
    ORVAN_DEVICE_OS_VERSION: operatingSystemVersion(),
    ORVAN_CDP_URL: sources.automationUrl,
    ORVAN_SECURE_CREDENTIAL_STORE: HOST_CREDENTIAL_STORE,
    ORVAN_ENROLLMENT_DEBUG: flag(release.enrollmentDebug === true),
    ORVAN_MAC_APP_STORE: flag(settings.isMacAppStore),
    ORVAN_WINDOWS_STORE: flag(settings.isWindowsStore),
    ORVAN_ENV: settings.orvanEnvironment,
    [ENVIRONMENT_FILE_VARIABLE]:
      env[ENVIRONMENT_FILE_VARIABLE] ||
      join(applicationFolder, 'apps/desktop-agent', `.env.${settings.orvanEnvironment}`),
    ORVAN_RELEASE_CHANNEL:
      env.ORVAN_RELEASE_CHANNEL ||
      String(release.releaseChannel || (packaged ? 'public_beta' : 'development')),
    ORVAN_ASSET_VERSION: String(release.assetVersion || ''),
    ORVAN_AI_BROKER_URL: broker.url,
    ORVAN_AI_BROKER_TOKEN: broker.token,
    ...buildValues(env, release),
    ...(broker.configSigningPublicKey && { ORVAN_CONFIG_SIGNING_PUBLIC_KEY: broker.configSigningPublicKey }),
    DEBUG: runtimeDebugNamespaces(env.DEBUG),
  };
}

function buildValues(env: EnvironmentVariables, release: ReleaseConfig): EnvironmentVariables {
  const names = Object.keys(BUILD_VALUES) as BuildSetting[];
  const values = names.map((name) => [name, env[name] || release[BUILD_VALUES[name]] || '']);
  const all: EnvironmentVariables = Object.fromEntries(values);
  return { ...all, ORVAN_GOOGLE_OAUTH_MODE: all.ORVAN_GOOGLE_OAUTH_MODE || 'disabled' };
}

function flag(on: boolean): string {
  return on ? '1' : '0';
}
