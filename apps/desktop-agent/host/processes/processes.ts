/*
 * Builds the runtime, the frontend server, the frontend and hosted access from one set of options
 * and ties them together. Hosted access comes first because the runtime's environment needs its
 * broker, and the frontend is made from the frontend server. Values that may change later are
 * passed as functions and read when needed, while folders and timeouts are settled here.
 */
import { join } from 'node:path';

import { runnable } from '#common/bundles.ts';
import type { HostSettings } from '../app/host-settings.ts';
import type { Installation } from '../app/installation.ts';
import type { LifecycleDiagnostics } from '../app/lifecycle-diagnostics.ts';
import { readReleaseConfig } from '../app/release-config.ts';
import { createFrontend, type Frontend } from './frontend.ts';
import { createFrontendServer, type FrontendServer } from './frontend-server.ts';
import { createHostedAccess, type HostedAccess } from './hosted-access.ts';
import { createLocalRuntime, type LocalRuntime } from './local-runtime.ts';
import { runtimeEnvironment } from './runtime-environment.ts';

/** The host's two children, and the service they need. Nothing runs before it is started. */
export interface Processes {
  readonly hostedAccess: HostedAccess;
  readonly runtime: LocalRuntime;
  readonly frontendServer: FrontendServer;
  readonly frontend: Frontend;
}

export function createProcesses(options: {
  readonly installation: Installation;
  readonly settings: HostSettings;
  /** Everything the runtime keeps, whatever the profile. */
  readonly runtimeFolder: string;
  /** For the local hosted service alone. */
  readonly modelKey: string | undefined;
  readonly diagnostics: LifecycleDiagnostics;
  /**
   * Handed on uncalled to both children, so that they can ask for the state of the moment.
   */
  readonly quitting: () => boolean;
  /** Where page automation reaches the application's pages; empty when it cannot. */
  readonly automationUrl: () => string;
  readonly directInstallationConfirmed: () => boolean;
}): Processes {
  const { installation, settings, runtimeFolder, diagnostics, quitting } = options;
  const application = join(installation.applicationFolder, 'apps/desktop-agent');
  const folder = installation.resourcesFolder;

  // The spread copies the environment as it is now. `ORVAN_MODEL_KEY` comes after it and wins even
  // when undefined, so a variable of that name in the host's own environment does not slip
  // through.
  const hostedAccess = createHostedAccess(installation, settings, {
    ...process.env,
    ORVAN_MODEL_KEY: options.modelKey,
  });
  const runtime = createLocalRuntime({
    entry: runnable(join(application, 'src/server.ts')),
    folder,
    dataFolder: runtimeFolder,
    // Worked out when called, not when the runtime is created. `automationUrl` and
    // `directInstallationConfirmed` are read only after the broker has answered, so they reflect
    // that later moment; if the broker rejects, no environment is made.
    environment: async (start) =>
      runtimeEnvironment(
        {
          env: process.env,
          installation,
          settings,
          release: readReleaseConfig(installation),
          broker: await hostedAccess.broker(),
          dataFolder: runtimeFolder,
          automationUrl: options.automationUrl(),
          directInstallationConfirmed: options.directInstallationConfirmed(),
        },
        start,
      ),
    startupTimeoutMs: settings.localServerStartupTimeoutMs,
    quitting,
    diagnostics,
  });
  const frontendServer = createFrontendServer({
    entry: runnable(join(application, 'renderer/scripts/serve.ts')),
    folder,
    quitting,
    startTimeoutMs: settings.localServerStartupTimeoutMs,
  });

  // The freeze is shallow: the four references cannot be swapped, but the objects behind them are
  // untouched by it.
  return Object.freeze({ hostedAccess, runtime, frontendServer, frontend: createFrontend(frontendServer) });
}
