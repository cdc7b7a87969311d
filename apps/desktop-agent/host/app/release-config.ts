import { readFileSync } from 'node:fs';
import { join } from 'node:path';

import { isPlainRecord } from '#shared/bridge/bounded-value.ts';
import type { Installation } from './installation.ts';

/** What a build fixes about itself. Every key may be missing; a text may be empty and then counts as missing. */
export interface ReleaseConfig {
  readonly environment?: string;
  readonly productName?: string;
  /** How Windows tells our notifications from others. */
  readonly appId?: string;
  readonly distribution?: string;
  readonly brokerUrl?: string;
  /** Only `true` counts. */
  readonly enrollmentDebug?: boolean;
  readonly releaseChannel?: string;
  readonly assetVersion?: string;
  readonly configSigningPublicKey?: string;
  readonly githubOAuthClientId?: string;
  readonly githubOAuthClientSecret?: string;
  readonly googleOAuthMode?: string;
  readonly googleCloudOAuthClientId?: string;
  readonly googleCloudOAuthClientSecret?: string;
  readonly googleCalendarOAuthClientId?: string;
  readonly googleCalendarOAuthClientSecret?: string;
  readonly googleWorkspaceOAuthClientId?: string;
  readonly googleWorkspaceOAuthClientSecret?: string;
  readonly updateUrl?: string;
  readonly updateChannel?: string;
  /** `https://<public key>@<host>/<project>` */
  readonly crashReportUrl?: string;
  readonly privacyUrl?: string;
  readonly supportUrl?: string;
  readonly securityUrl?: string;
  readonly accountUrl?: string;
  /** The form of the outside feedback service. */
  readonly feedbackUrl?: string;
}

/** Reads the disk every time and never fails: without a usable file everything takes its default. */
export function readReleaseConfig(installation: Installation): ReleaseConfig {
  const { packaged, applicationFolder, resourcesFolder } = installation;
  const build = join(applicationFolder, 'apps/desktop-agent/build');
  const candidates = [
    ...(packaged ? [join(resourcesFolder, 'release-config.json')] : []),
    join(build, 'release-config.json'),
    join(build, 'release-config.example.json'),
  ];
  for (const file of candidates) {
    const config = readJson(file);
    if (isPlainRecord(config)) return config;
  }
  return {};
}

function readJson(file: string): unknown {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    return undefined;
  }
}
