import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';

import { localProfileId, localProfileRoot } from '#common/local-profile.ts';
import type { JsonRecord } from '#shared/checks.ts';
import { startHostedService } from '../../../../services/hosted/start-hosted-service.ts';
import { createHostedServices } from '../hosted/create-hosted-services.ts';
import { dispatchDesktopRequest } from '../runtime/dispatch.ts';
import { createFakeHost } from '../runtime/fake-host.ts';
import { createHostLink } from '../runtime/host-link.ts';
import { createProcessServices } from '../runtime/process-services.ts';
import { createServices, openProfileServices } from '../runtime/profile-services.ts';
import { createRequestGate } from '../runtime/request-gate.ts';
import type { RuntimeServices } from '../runtime/services.ts';
import { readSettings } from '../runtime/settings.ts';

type Replacements = Partial<RuntimeServices> | ((services: RuntimeServices) => Partial<RuntimeServices>);

/**
 * The runtime inside the test, for what only a changed service brings about. Everything else is real, down to the
 * hosted service and the files.
 */
export async function openTestRuntime(replacements: Replacements = {}) {
  const service = await startHostedService();
  const dataFolder = await mkdtemp(join(tmpdir(), 'runtime-'));
  const environment = {
    ORVAN_ENV: 'test',
    ORVAN_DATA_DIR: dataFolder,
    ORVAN_BOOTSTRAP_DATA_DIR: dataFolder,
    ORVAN_AI_BROKER_URL: service.url,
    ORVAN_AI_BROKER_TOKEN: '',
    ORVAN_CONFIG_SIGNING_PUBLIC_KEY: service.signingPublicKey,
    ORVAN_LOCAL_PROFILE_ID: localProfileId('ada'),
  };
  for (const [name, value] of Object.entries(environment)) vi.stubEnv(name, value);
  const logs = (['log', 'info', 'warn', 'error'] as const).map((kind) =>
    vi.spyOn(console, kind).mockImplementation(() => {}),
  );
  const settings = readSettings(process.env, process.cwd());
  const host = createFakeHost();
  const processServices = createProcessServices(settings, createHostLink(host.channel));
  const profileId = environment.ORVAN_LOCAL_PROFILE_ID;
  const rootDir = localProfileRoot(dataFolder, profileId);
  await mkdir(join(rootDir, 'data'), { recursive: true });

  const hostedServices = await createHostedServices(processServices);
  const openProfile = () =>
    openProfileServices(processServices, { profileId, rootDir, hostedServices }, (foundation) => {
      const services = createServices(foundation);
      const changed = typeof replacements === 'function' ? replacements(services) : replacements;
      return { ...services, ...changed };
    });
  let profile = openProfile();
  onTestFinished(async () => {
    profile.stop();
    await processServices.backgroundJobs.drain({ timeoutMs: 5000 });
    await service.close();
    vi.unstubAllEnvs();
    for (const log of logs) log.mockRestore();
    await rm(dataFolder, { recursive: true, force: true, maxRetries: 3 });
  });

  const handle = createRequestGate({
    settings,
    snapshot: () => ({ ok: true, state: 'ready', stage: 'ready', retryable: false, message: '' }),
    routes: () => profile.routes,
  });

  async function call(method: string, url: string, body?: unknown, signal?: AbortSignal) {
    const reply = await dispatchDesktopRequest(handle, {
      method,
      url,
      headers: {},
      body,
      signal,
      bridgeAuthorized: true,
    });
    return { status: reply.status, body: reply.body as JsonRecord };
  }

  return {
    service,
    host,
    services: profile.services,
    rootDir,
    /** The profile as the next process finds it, with what the last one has written and nothing else. */
    restart() {
      profile.stop();
      profile = openProfile();
    },
    call,
    post: (url: string, body: unknown = {}, signal?: AbortSignal) => call('POST', url, body, signal),
    get: (url: string) => call('GET', url),
    remove: (url: string, body: unknown = {}) => call('DELETE', url, body),
  };
}
