import { expect, test } from 'vitest';

import { settleHostSettings } from '../app/host-settings.ts';
import type { Installation } from '../app/installation.ts';
import type { ReleaseConfig } from '../app/release-config.ts';
import { runtimeEnvironment } from './runtime-environment.ts';

function environment(env: NodeJS.ProcessEnv, release: ReleaseConfig, packaged = false) {
  const installation: Installation = {
    version: '2.0.0',
    packaged,
    store: undefined,
    applicationFolder: '/opt/app',
    resourcesFolder: '/opt/app',
  };
  const machine = { env, platform: 'linux', home: '/home/joe', random: () => 0 } as const;
  const settings = settleHostSettings(installation, release, machine);
  const broker = { url: 'https://ai.example', token: 't' };
  const sources = { env, installation, settings, release, broker, dataFolder: '/data/runtime' };
  return runtimeEnvironment(
    { ...sources, automationUrl: '', directInstallationConfirmed: false },
    { port: 4000, sessionToken: 's' },
  );
}

test('the host’s own environment goes before what the build says, and a build that says nothing has defaults', () => {
  const release = { githubOAuthClientId: 'build', configSigningPublicKey: 'key', enrollmentDebug: true };
  expect(environment({ ORVAN_GITHUB_OAUTH_CLIENT_ID: 'mine', HOME: '/home/joe' }, release)).toMatchObject({
    HOME: '/home/joe',
    ORVAN_EMBEDDED: '1',
    ORVAN_PORT: '4000',
    ORVAN_ENV: 'local',
    ORVAN_ENV_FILE: '/opt/app/apps/desktop-agent/.env.local',
    ORVAN_GITHUB_OAUTH_CLIENT_ID: 'mine',
    ORVAN_GITHUB_OAUTH_CLIENT_SECRET: '',
    ORVAN_CONFIG_SIGNING_PUBLIC_KEY: 'key',
    ORVAN_GOOGLE_OAUTH_MODE: 'disabled',
    ORVAN_RELEASE_CHANNEL: 'development',
    ORVAN_ENROLLMENT_DEBUG: '1',
  });
  expect(environment({}, {}, true).ORVAN_RELEASE_CHANNEL).toBe('public_beta');
});

test('a trace that would print other sites’ cookies stays off in the runtime', () => {
  expect(environment({ DEBUG: '*,orvan:*' }, {}).DEBUG).toBe('orvan:*');
});
