import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';

import { localProfileId } from '#common/local-profile.ts';
import { HOST_CREDENTIAL_STORE } from '#shared/processes/credentials.ts';
import { startHostedService } from '../../../../services/hosted/start-hosted-service.ts';
import { createHostLink } from '../runtime/host-link.ts';
import { createFakeCredentialHost } from './credentials/fake-credential-host.ts';
import { createHostedClient } from './hosted-client.ts';

export type TestClient = Awaited<ReturnType<typeof openTestClient>>;

/** An installation with the secrets of its host, and a hosted service of its own. All of it goes with the test. */
export async function openTestClient({ accessSeconds = 3600 } = {}) {
  const clock = { now: Date.now() };
  const now = () => clock.now;
  const service = await startHostedService({ accessSeconds, now });
  const root = await mkdtemp(join(tmpdir(), 'hosted-client-'));
  onTestFinished(async () => {
    await service.close();
    await rm(root, { recursive: true, force: true });
  });
  const host = createFakeCredentialHost();

  /** A runtime process. Another one knows only what this one has stored. */
  function startProcess(settings: NodeJS.ProcessEnv = {}) {
    const env: NodeJS.ProcessEnv = {
      ORVAN_AI_BROKER_URL: service.url,
      ORVAN_LOCAL_PROFILE_ID: localProfileId('ada'),
      ORVAN_SECURE_CREDENTIAL_STORE: HOST_CREDENTIAL_STORE,
      ...settings,
    };
    /** What the session has put off and not called off. */
    const timers: { ms: number; run: () => void }[] = [];
    const client = createHostedClient({
      settings: { baseRootDir: root, sharedRootDir: root },
      host: createHostLink(host.channel),
      env,
      now,
      schedule(run, ms) {
        const timer = { ms, run };
        timers.push(timer);
        return () => void timers.splice(timers.indexOf(timer) >>> 0, 1);
      },
    });
    return { ...client, env, timers };
  }

  return { clock, service, root, host, startProcess, ...startProcess() };
}
