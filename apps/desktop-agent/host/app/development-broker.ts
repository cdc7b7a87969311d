import { readFileSync } from 'node:fs';
import { join } from 'node:path';

import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import type { HostSettings } from './host-settings.ts';
import type { Installation } from './installation.ts';
import { readReleaseConfig } from './release-config.ts';

/** Where the runtime finds the AI broker; both may be empty. The token is never logged. */
export interface BrokerConfig {
  readonly url: string;
  readonly token: string;
  /** Checks what this service signs, when it isn't the one that the build knows. */
  readonly configSigningPublicKey?: string;
}

/** Developers keep the broker's address and token in private files, which no release reads. */
export function readDevelopmentAIBrokerConfig(
  installation: Installation,
  settings: Pick<HostSettings, 'orvanEnvironment' | 'userDataFolder'>,
  env: Readonly<EnvironmentVariables> = process.env,
): BrokerConfig {
  let url = env.ORVAN_AI_BROKER_URL || String(readReleaseConfig(installation).brokerUrl || '');
  let token = env.ORVAN_AI_BROKER_TOKEN || '';
  for (const file of privateFiles(installation, settings)) {
    const lines = readLines(file);
    if (!lines) continue;
    url ||= valueIn(lines, 'ORVAN_AI_BROKER_URL');
    token ||= valueIn(lines, 'ORVAN_AI_BROKER_TOKEN') || valueIn(lines, 'ORVAN_BROKER_TOKEN');
    if (token) break;
  }
  return { url, token };
}

function privateFiles(
  { packaged, applicationFolder }: Installation,
  { orvanEnvironment, userDataFolder }: Pick<HostSettings, 'orvanEnvironment' | 'userDataFolder'>,
): string[] {
  if (packaged) return orvanEnvironment === 'local' ? [join(userDataFolder, 'runtime-config.env')] : [];
  return [
    join(applicationFolder, 'apps/desktop-agent', `.env.${orvanEnvironment}`),
    join(applicationFolder, 'apps/backend/config/environments', `${orvanEnvironment}.env`),
  ];
}

function readLines(file: string): string[] | undefined {
  try {
    return readFileSync(file, 'utf8').split(/\r?\n/);
  } catch {
    return undefined;
  }
}

function valueIn(lines: readonly string[], name: string): string {
  const start = `${name}=`;
  const line = lines.find((candidate) => candidate.startsWith(start) && candidate !== start) ?? start;
  return line.slice(start.length).trim().replace(/^["']/, '').replace(/["']$/, '');
}
