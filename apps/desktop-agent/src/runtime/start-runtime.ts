import { once } from 'node:events';
import { join } from 'node:path';

import { BRAND_NAME } from '#shared/brand-config.ts';
import { codedError, errorCode, errorMessage } from '#shared/coded-error.ts';
import { ENVIRONMENT_FILE_VARIABLE } from '#shared/processes/environment.ts';
import { createBackgroundJobQueue } from '../execution/background-jobs.ts';
import type { HostedServices } from '../hosted/hosted-services.ts';
import { createBootstrap } from './bootstrap.ts';
import { installBridgeCalls } from './bridge-calls.ts';
import { type BrowserLauncher, createBrowserRuntimes, openInBrowser } from './browser-runtimes.ts';
import { createHostLink } from './host-link.ts';
import { createHostRequests } from './host-requests.ts';
import { createHttpListener } from './http-listener.ts';
import { openProfileServices, type ProfileServices } from './profile-services.ts';
import { createRequestGate } from './request-gate.ts';
import { installRuntimeResourceDiagnostics } from './resource-diagnostics.ts';
import type { ProcessServices } from './services.ts';
import { readSettings } from './settings.ts';
import { createShutdown } from './shutdown.ts';
import { createRuntimeStartupLifecycle } from './startup.ts';

/** What other areas bring to the start. */
export interface RuntimeParts {
  readonly browserLauncher: BrowserLauncher | null;
  readonly createHostedServices: (services: ProcessServices) => Promise<HostedServices>;
}

/** Listens before the profile is open, so that the host and the UI can watch the start and ask for another try. */
export async function startRuntime({ browserLauncher, createHostedServices }: RuntimeParts): Promise<void> {
  loadEnvironmentFile();
  process.on('unhandledRejection', rethrowUnlessHarmless);
  const settings = readSettings(process.env, join(import.meta.dirname, '../../../..'));
  const { embedded, port, serverOrigin } = settings;
  const host = createHostLink(process);
  installRuntimeResourceDiagnostics(host);

  const services: ProcessServices = Object.freeze({
    ...settings,
    host,
    hostRequests: createHostRequests(host, embedded),
    backgroundJobs: createBackgroundJobQueue(),
    browser: createBrowserRuntimes(browserLauncher, serverOrigin),
  });
  let profile: ProfileServices | undefined;
  let rendererReady = false;

  const startup = createRuntimeStartupLifecycle({
    bootstrap: createBootstrap(services, {
      createHostedServices,
      openServices(identity) {
        profile = openProfileServices(services, identity);
        restoreHostedAccess();
      },
    }),
  });
  const { snapshot } = startup;
  const handle = createRequestGate({ settings, snapshot, routes: () => profile!.routes });
  const listener = createHttpListener({ handle, snapshot });
  installBridgeCalls(host, handle);

  host.listen(({ type }) => {
    if (type === 'orvan-runtime:retry') void startup.retry();
    if (type !== 'orvan-runtime:renderer-ready') return;
    rendererReady = true;
    restoreHostedAccess();
  });

  const shutdown = createShutdown({ ...services, stopServices: () => profile?.stop(), exit: process.exit });
  process.on('SIGINT', shutdown);
  process.on('SIGTERM', shutdown);
  // A host that crashed starts another runtime, and two must not write the same profile.
  host.onDisconnect(shutdown);

  reportStage('server_listen');
  listener.listen(port, '127.0.0.1');
  await once(listener, 'listening');
  if (embedded) {
    void startup.start();
    void startup.ready.then(() => reportStage('ready'));
  } else {
    await startAlone();
  }
  console.log(`${BRAND_NAME} is running at ${serverOrigin}`);

  /** The account can wait until the user sees the application. */
  function restoreHostedAccess() {
    if (rendererReady) void profile?.services.hostedServices.ensureAccess();
  }

  async function startAlone() {
    const { state, code, message } = await startup.start();
    if (state !== 'ready') {
      throw codedError(code ?? '', message || 'The local runtime could not initialize.');
    }
    if (services.browser.available) await openInBrowser(services.browser, serverOrigin);
  }

  function reportStage(stage: 'server_listen' | 'ready') {
    if (embedded) host.send({ type: 'orvan-runtime:startup-stage', stage });
  }
}

/** What the environment already holds stands. */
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
