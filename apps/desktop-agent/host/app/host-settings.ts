import { homedir } from 'node:os';
import { join, resolve } from 'node:path';

import { BRAND_NAME } from '#shared/brand-config.ts';
import { positiveDuration } from '#shared/positive-duration.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import type { Installation } from './installation.ts';
import type { ReleaseConfig } from './release-config.ts';

export type Environment = 'local' | 'test' | 'production';

/** What the command line and the environment say of this run. Settled once, before anything depends on it. */
export interface HostSettings {
  readonly orvanEnvironment: Environment;
  /** Runs from a source checkout, beside whatever is installed. */
  readonly isSourceDesktop: boolean;
  /** Names the application, its windows and its tray. */
  readonly orvanProductName: string;
  readonly isMacAppStore: boolean;
  readonly isWindowsStore: boolean;
  /** The lock, every profile, the secrets and the runtime's data live below it. */
  readonly userDataFolder: string;
  /** A test run that must not take the desktop from the person: no window ever comes to the front. */
  readonly inBackground: boolean;
  /** Null leaves the endpoint for page automation off. */
  readonly requestedDebuggingPort: number | null;
  readonly localServerStartupTimeoutMs: number;
}

/** Names the application to the operating system. */
export const ORVAN_BUNDLE_ID = 'example.orvanta.desktop';

const USER_DATA_PREFIX = 'Orvan';
const ENVIRONMENTS: readonly string[] = ['local', 'test', 'production'] satisfies Environment[];

export interface Machine {
  readonly env: Readonly<EnvironmentVariables>;
  readonly platform: NodeJS.Platform;
  readonly home: string;
  readonly random: () => number;
}

const thisMachine: Machine = {
  env: process.env,
  platform: process.platform,
  home: homedir(),
  random: Math.random,
};

export function settleHostSettings(
  installation: Installation,
  release: ReleaseConfig,
  machine = thisMachine,
): HostSettings {
  const { env, platform } = machine;
  const orvanEnvironment = environmentOf(installation, release, env);
  const isSourceDesktop = !installation.packaged && env.ORVAN_SOURCE_DESKTOP === '1';
  return Object.freeze({
    orvanEnvironment,
    isSourceDesktop,
    orvanProductName: productName(release, orvanEnvironment, isSourceDesktop),
    isMacAppStore: platform === 'darwin' && installation.store === 'mac',
    isWindowsStore:
      platform === 'win32' && (installation.store === 'windows' || release.distribution === 'windows_store'),
    userDataFolder: userDataFolder(machine, orvanEnvironment, isSourceDesktop),
    inBackground: env.ORVAN_RELEASE_CHANNEL === 'test' && env.ORVAN_E2E_BACKGROUND === '1',
    requestedDebuggingPort: debuggingPort(machine),
    localServerStartupTimeoutMs: positiveDuration(
      env.ORVAN_LOCAL_SERVER_STARTUP_TIMEOUT_MS,
      platform === 'win32' ? 90_000 : 45_000,
    ),
  });
}

/**
 * The environment that this run belongs to. A wrong name in the variable does not fall back on the file: it
 * could turn a test into the real thing.
 */
function environmentOf({ packaged }: Installation, release: ReleaseConfig, env: Machine['env']): Environment {
  const named = env.ORVAN_ENV || release.environment;
  if (isEnvironment(named)) return named;
  return packaged ? 'production' : 'local';
}

function isEnvironment(value: unknown): value is Environment {
  return typeof value === 'string' && ENVIRONMENTS.includes(value);
}

function productName(release: ReleaseConfig, environment: Environment, isSourceDesktop: boolean): string {
  const configured = String(release.productName || BRAND_NAME);
  if (!isSourceDesktop) return configured;
  return `${environment === 'local' ? BRAND_NAME : configured} Dev`;
}

function userDataFolder(machine: Machine, environment: Environment, isSourceDesktop: boolean): string {
  const { ORVAN_E2E_USER_DATA_DIR: testFolder } = machine.env;
  if (isSourceDesktop && testFolder) return resolve(testFolder);
  const suffix = isSourceDesktop
    ? `-${environment}-dev`
    : environment === 'production'
      ? ''
      : `-${environment}`;
  return join(applicationDataFolder(machine), `${USER_DATA_PREFIX}${suffix}`);
}

/** Where the operating system wants the user's application data. */
function applicationDataFolder({ env, platform, home }: Machine): string {
  if (platform === 'darwin') return join(home, 'Library/Application Support');
  if (platform === 'win32') return env.APPDATA || join(home, 'AppData/Roaming');
  return env.XDG_CONFIG_HOME || join(home, '.config');
}

/** The port for debugging. It is random, so that no page can count on finding it. */
function debuggingPort({ env, random }: Machine): number | null {
  const port = env.ORVAN_REMOTE_DEBUGGING_PORT
    ? Number(env.ORVAN_REMOTE_DEBUGGING_PORT)
    : 49_152 + Math.floor(random() * (65_535 - 49_152));
  return Number.isInteger(port) && port >= 1 && port <= 65_535 ? port : null;
}
