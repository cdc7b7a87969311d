import { reportDamage } from '#common/storage/damage-reports.ts';
import { joinTables } from '#shared/areas.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { RUNTIME_NOTICES, RUNTIME_REQUEST_ANSWERS } from '#shared/processes/messages.ts';
import { hostLog } from '../app/host-log.ts';
import { readReleaseConfig } from '../app/release-config.ts';
import type { AreaParts, Host } from '../area.ts';
import { createProfileActivation } from '../profile/profile-requests.ts';
import { createBrowserSessionAnswers } from './requests/browser-session-answers.ts';
import {
  createRuntimeMessageHandler,
  type HostAnswers,
  type HostListeners,
} from './requests/handle-runtime-message.ts';
import {
  createRuntimeRestart,
  type RuntimeRestart,
  type RuntimeRestartOptions,
} from './restart-local-server.ts';
import { readRuntimeStatus } from './runtime-readiness.ts';
import { answerStartupChannels } from './startup-channels.ts';

/** Lets the runtime and everybody who deals with it speak with each other, and replaces one that dies. */
export function connectRuntime(
  host: Host,
  areas: readonly AreaParts[],
  notices: Pick<RuntimeRestartOptions, 'onBack' | 'tellPerson'>,
): RuntimeRestart {
  const { bridge } = host;
  const { runtime, frontend, frontendServer } = host.processes;
  const { workspace, fill } = host.areas.windows;

  const handleRuntimeChildMessage = createRuntimeMessageHandler(
    collectAnswers(host, areas),
    collectListeners(host, areas),
  );
  runtime.link.onMessage((message, from) => {
    if (!bridge.runtime.receive(message)) handleRuntimeChildMessage(message, from);
  });
  runtime.link.onLost(bridge.runtime.runtimeExited);
  const restart = createRuntimeRestart({
    runtime,
    fill,
    windows: () => workspace.registry.windows,
    ...notices,
    readStatus: () => readRuntimeStatus(runtime.appUrl!),
    showError: host.showError,
    quitting: host.quitting,
  });
  answerStartupChannels({ ...bridge, runtime, frontend, restart });
  frontendServer.onReturn((hasMoved) => {
    for (const window of workspace.registry.windows) {
      // One that was still loading may lack its scripts. One that has died is brought back by itself.
      const isIncomplete = hasMoved || !frontend.isNavigationReady(window);
      if (isIncomplete && !window.page.state.crashed)
        void fill(window).catch((error: unknown) => hostLog.error(errorMessage(error)));
    }
  });
  return restart;
}

/** The ground's answers and the areas'. A request without one would keep the runtime waiting, so none may lack it. */
function collectAnswers(host: Host, areas: readonly AreaParts[]): Partial<HostAnswers> {
  const { shell, profile, credentials } = host;
  const answers = joinTables<Partial<HostAnswers>>([
    createBrowserSessionAnswers({
      partition: () => shell.partitions.get(profile.activeBrowserPartition()),
      accountUrl: () => readReleaseConfig(host.installation).accountUrl,
    }),
    {
      'orvan-network:status': () => ({ online: shell.system.online }),
      'orvan-profile:activate': createProfileActivation(profile, [
        host.theme.applyStoredTheme,
        credentials.profileActivated,
        ...areas.flatMap((area) => area.profileActivated ?? []),
      ]),
      'orvan-credentials:request': credentials.answerCredentialRequest,
    },
    ...areas.map((area) => area.answers),
  ]);
  refuseMissing(Object.keys(RUNTIME_REQUEST_ANSWERS), answers);
  return answers;
}

function collectListeners({ diagnostics }: Host, areas: readonly AreaParts[]): HostListeners {
  const listeners = joinTables<HostListeners>([
    {
      'orvan-runtime:operation-failure': diagnostics.captureLocalRuntimeOperationFailure,
      'orvan-runtime:data-damaged': ({ data }) => reportDamage(data),
    },
    ...areas.map((area) => area.listeners),
  ]);
  const heard = Object.entries(RUNTIME_NOTICES).flatMap(([type, taker]) =>
    taker === 'listener' ? type : [],
  );
  refuseMissing(heard, listeners);
  return listeners;
}

function refuseMissing(types: readonly string[], table: object): void {
  const missing = types.filter((type) => !Object.hasOwn(table, type));
  if (missing.length > 0) throw new Error(`No area takes ${missing.join(', ')}.`);
}
