/*
 * Sets up a hosted service, a temporary root folder and a fake credential host, and starts a first
 * runtime process on them. Further processes share all three but have their own environment,
 * client and timers, so whatever one knows of another has passed through what was stored. Time
 * moves only when a test changes the clock.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';

import { localProfileId } from '#common/local-profile.ts';
import type { Schedule } from '#common/schedule.ts';
import { HOST_CREDENTIAL_STORE } from '#shared/processes/credentials.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import { startHostedService } from '../../../../services/hosted/start-hosted-service.ts';
import { createHostLink } from '../runtime/host-link.ts';
import { createConfigurationServices } from './configuration/configuration-services.ts';
import { createFakeCredentialHost } from './credentials/fake-credential-host.ts';
import { createHostedClient } from './hosted-client.ts';

export type TestClient = Awaited<ReturnType<typeof openTestClient>>;

/** An installation with the secrets of its host, and a hosted service of its own. All of it goes with the test. */
export async function openTestClient({ accessSeconds = 3600 } = {}) {
  // An object, so that a test can set `clock.now` and the service and every process see the new
  // time.
  const clock = { now: Date.now() };
  const now = () => clock.now;
  const service = await startHostedService({ accessSeconds, now });
  const root = await mkdtemp(join(tmpdir(), 'hosted-client-'));
  // The service is closed before the folder is removed.
  onTestFinished(async () => {
    await service.close();
    await rm(root, { recursive: true, force: true });
  });
  const host = createFakeCredentialHost();

  /** A runtime process. Another one knows only what this one has stored. */
  function startProcess(variables: EnvironmentVariables = {}) {
    // The given variables come last and can replace any of the defaults.
    const env: EnvironmentVariables = {
      ORVAN_AI_BROKER_URL: service.url,
      ORVAN_CONFIG_SIGNING_PUBLIC_KEY: service.signingPublicKey,
      ORVAN_LOCAL_PROFILE_ID: localProfileId('ada'),
      ORVAN_SECURE_CREDENTIAL_STORE: HOST_CREDENTIAL_STORE,
      ...variables,
    };
    /** What has been put off and not called off. */
    const timers: { ms: number; run: () => void }[] = [];
    // Nothing runs by itself: a test picks an entry from `timers` and calls its `run`.
    const schedule: Schedule = (run, ms) => {
      const timer = { ms, run };
      timers.push(timer);
      // For a timer already gone, `indexOf` gives -1, which `>>> 0` turns into 4294967295, so
      // `splice` removes nothing. A plain -1 would remove the last timer.
      return () => void timers.splice(timers.indexOf(timer) >>> 0, 1);
    };
    const settings = {
      baseRootDir: root,
      sharedRootDir: root,
      environment: 'test',
      runtimeVersion: 'desktop-1.2.3',
    } as const;
    const client = createHostedClient({
      settings,
      host: createHostLink(host.channel),
      env,
      now,
      schedule,
    });
    const { hostedSession } = client;
    const configuration = createConfigurationServices({ settings, env, hostedSession, now, schedule });
    return { ...client, ...configuration, env, timers };
  }

  // The first process is spread into the result, so `env` and `timers` here are its own and not
  // those of later ones.
  return { clock, service, root, host, startProcess, ...startProcess() };
}
