import { once } from 'node:events';
import { join } from 'node:path';

import { onDamage } from '#common/storage/damage-reports.ts';
import { keepYoungSpace } from '#common/young-space.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { codedError, errorCode, errorMessage } from '#shared/coded-error.ts';
import { ENVIRONMENT_FILE_VARIABLE } from '#shared/processes/environment.ts';
import type { RuntimeStartupStage } from '#shared/processes/startup.ts';
import { createHostedServices } from '../hosted/create-hosted-services.ts';
import { installBridgeCalls } from './bridge-calls.ts';
import { openInBrowser } from './browser-runtimes.ts';
import { createHostLink } from './host-link.ts';
import { createHttpListener } from './http-listener.ts';
import { type CreateBrowserLauncher, createProcessServices } from './process-services.ts';
import { createProfileLifecycle } from './profile-lifecycle.ts';
import { createRequestGate } from './request-gate.ts';
import { installRuntimeResourceDiagnostics } from './resource-diagnostics.ts';
import type { ProcessServices } from './services.ts';
import { readSettings } from './settings.ts';
import { installShutdown } from './shutdown.ts';
import type { RuntimeStartup } from './startup.ts';

/**
 * Starts the runtime. It listens before the profile is open, so that the host and the UI can watch the start and ask
 * for another try.
 */
export async function startRuntime(createLauncher: CreateBrowserLauncher): Promise<void> {
  loadEnvironmentFile();
  process.on('unhandledRejection', rethrowUnlessHarmless);
  const settings = readSettings(process.env, join(import.meta.dirname, '../../../..'));
  const host = createHostLink(process);
  installRuntimeResourceDiagnostics(host);
  onDamage((data) => host.send({ type: 'orvan-runtime:data-damaged', data }));

  const services = createProcessServices(settings, host, createLauncher);
  const profile = createProfileLifecycle(services, () => createHostedServices(services));
  const { snapshot } = profile.startup;
  const handle = createRequestGate({ settings, snapshot, routes: profile.routes });
  installBridgeCalls(host, handle);
  installShutdown(services, profile);

  reportStage(services, 'server_listen');
  const listener = createHttpListener({ handle, snapshot }).listen(settings.port, '127.0.0.1');
  await once(listener, 'listening');
  if (settings.embedded) startUnderHost(services, profile.startup);
  else await startAlone(services, profile.startup);
  console.log(`${BRAND_NAME} is running at ${settings.serverOrigin}`);
}

function startUnderHost(services: ProcessServices, startup: RuntimeStartup): void {
  void startup.start();
  void startup.ready.then(() => {
    reportStage(services, 'ready');
    keepYoungSpace();
  });
}

async function startAlone(
  { browser, serverOrigin }: ProcessServices,
  startup: RuntimeStartup,
): Promise<void> {
  const { state, code, message } = await startup.start();
  if (state !== 'ready') throw codedError(code ?? '', message || 'The local runtime could not initialize.');
  if (browser.available) await openInBrowser(browser, serverOrigin);
}

function reportStage({ embedded, host }: ProcessServices, stage: RuntimeStartupStage): void {
  if (embedded) host.send({ type: 'orvan-runtime:startup-stage', stage });
}

/** Adds what the environment file sets. What the environment already holds stands. */
function loadEnvironmentFile(): void {
  try {
    process.loadEnvFile(process.env[ENVIRONMENT_FILE_VARIABLE] || '.env');
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
  }
}

function rethrowUnlessHarmless(reason: unknown): void {
  const message = errorMessage(reason) || String(reason);
  if (message.includes('Page.handleJavaScriptDialog') && message.includes('No dialog is showing')) {
    console.warn('Ignored a resolved browser-dialog race.');
    return;
  }
  process.nextTick(() => {
    throw reason;
  });
}
