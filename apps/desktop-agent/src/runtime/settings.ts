import { randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';

/** What the runtime was told when it started; read once. */
export interface RuntimeSettings {
  readonly environment: RuntimeEnvironment;
  readonly appRootDir: string;
  /** The folder of everything the runtime keeps, whatever the profile. */
  readonly baseRootDir: string;
  /** The folder of what all profiles share: the installation's identity and its account. */
  readonly sharedRootDir: string;
  /** Static files of the UI. */
  readonly publicDir: string;
  readonly port: number;
  /** The runtime's own address, which authorisation callbacks come back to. */
  readonly serverOrigin: string;
  /** Started by the host, which watches the start and may ask for another try. */
  readonly embedded: boolean;
  /** What the session cookie of a plain HTTP caller must carry. */
  readonly sessionToken: string;
  readonly assetVersion: string;
  /** "desktop-" and the application's version. */
  readonly runtimeVersion: string;
  readonly releaseChannel: string;
  readonly directInstallationConfirmed: boolean;
}

export type RuntimeEnvironment = (typeof ENVIRONMENTS)[number];

const ENVIRONMENTS = ['local', 'test', 'production'] as const;
const DEFAULT_PORT = 4787;

/** Reads the runtime's settings. Also tells the variables' other readers where the application and its data are. */
export function readSettings(env: EnvironmentVariables, appRootDir: string): RuntimeSettings {
  const environment = readEnvironment(env.ORVAN_ENV);
  const baseRootDir = env.ORVAN_DATA_DIR
    ? resolve(env.ORVAN_DATA_DIR)
    : join(appRootDir, '.orvan-data', environment);
  env.ORVAN_APP_ROOT ||= appRootDir;
  env.ORVAN_BOOTSTRAP_DATA_DIR ||= baseRootDir;
  const port = Number(env.ORVAN_PORT || DEFAULT_PORT);

  return Object.freeze({
    environment,
    appRootDir,
    baseRootDir,
    sharedRootDir: resolve(env.ORVAN_BOOTSTRAP_DATA_DIR),
    publicDir: join(appRootDir, 'apps/desktop-agent/renderer/public'),
    port,
    serverOrigin: `http://127.0.0.1:${port}`,
    embedded: env.ORVAN_EMBEDDED === '1',
    sessionToken: env.ORVAN_SESSION_TOKEN || randomBytes(32).toString('base64url'),
    assetVersion: env.ORVAN_ASSET_VERSION?.trim() || `dev-${env.ORVAN_DESKTOP_VERSION || 'local'}`,
    runtimeVersion: `desktop-${env.ORVAN_DESKTOP_VERSION?.trim() || readPackageVersion(appRootDir)}`,
    releaseChannel: env.ORVAN_RELEASE_CHANNEL || environment,
    directInstallationConfirmed: env.ORVAN_DIRECT_INSTALLATION_CONFIRMED === '1',
  });
}

function readEnvironment(value: string | undefined): RuntimeEnvironment {
  const name = value?.trim().toLowerCase() || 'local';
  const environment = ENVIRONMENTS.find((known) => known === name);
  if (!environment) throw new Error(`Unsupported ORVAN_ENV "${name}". Use local, test, or production.`);
  return environment;
}

function readPackageVersion(appRootDir: string): string {
  const manifest: { version: string } = JSON.parse(readFileSync(join(appRootDir, 'package.json'), 'utf8'));
  return manifest.version;
}
