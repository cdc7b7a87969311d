import { reportDamage } from '#common/storage/damage-reports.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { Dialogs, Partitions, ShellWindow, System } from '#shell/types/index.ts';
import { hostLog } from '../app/host-log.ts';
import type { LifecycleDiagnostics } from '../app/lifecycle-diagnostics.ts';
import type { Bridge } from '../bridge/bridge.ts';
import type { Processes } from './processes.ts';
import { ABSENT_ANSWERS } from './requests/absent-answers.ts';
import { createBrowserSessionAnswers } from './requests/browser-session-answers.ts';
import { createRuntimeMessageHandler, type HostAnswers } from './requests/handle-runtime-message.ts';
import { createRuntimeRestart } from './restart-local-server.ts';
import { answerStartupChannels } from './startup-channels.ts';

/** Lets the runtime and everybody who deals with it speak with each other, and replaces one that dies. */
export function connectRuntime(options: {
  readonly processes: Processes;
  readonly bridge: Bridge;
  readonly partitions: Partitions;
  readonly system: Pick<System, 'online'>;
  readonly showError: Dialogs['error'];
  readonly diagnostics: LifecycleDiagnostics;
  readonly workspaceWindows: () => readonly ShellWindow[];
  readonly currentWindow: () => ShellWindow | undefined;
  readonly activeBrowserPartition: () => string;
  readonly accountUrl: () => string | undefined;
  readonly activateProfile: HostAnswers['orvan-profile:activate'];
  readonly answerCredentialRequest: HostAnswers['orvan-credentials:request'];
  readonly quitting: () => boolean;
}): void {
  const { processes, bridge, partitions, system, diagnostics, quitting } = options;
  const { runtime, frontend, frontendServer } = processes;

  const handleRuntimeChildMessage = createRuntimeMessageHandler(
    {
      ...ABSENT_ANSWERS,
      ...createBrowserSessionAnswers({
        partition: () => partitions.get(options.activeBrowserPartition()),
        accountUrl: options.accountUrl,
      }),
      'orvan-network:status': () => ({ online: system.online }),
      'orvan-profile:activate': options.activateProfile,
      'orvan-credentials:request': options.answerCredentialRequest,
    },
    {
      'orvan-runtime:operation-failure': diagnostics.captureLocalRuntimeOperationFailure,
      'orvan-runtime:data-damaged': ({ data }) => reportDamage(data),
    },
  );
  runtime.link.onMessage((message, from) => {
    if (!bridge.runtime.receive(message)) handleRuntimeChildMessage(message, from);
  });
  runtime.link.onLost(bridge.runtime.runtimeExited);
  const restart = createRuntimeRestart({
    runtime,
    frontend,
    currentWindow: options.currentWindow,
    showError: options.showError,
    quitting,
  });
  answerStartupChannels({ ...bridge, runtime, frontend, restart });
  frontendServer.onMove(() => {
    for (const window of options.workspaceWindows())
      void frontend.loadFrontend(window).catch((error: unknown) => hostLog.error(errorMessage(error)));
  });
}
