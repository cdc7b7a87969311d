import { STARTUP_CHANNELS } from '#shared/bridge/protocol.ts';
import type { AuthorizedIpcRegistrar } from '../bridge/authorized-ipc.ts';
import type { SenderChecks } from '../bridge/sender-checks.ts';
import { createSurfaceIpc } from '../bridge/surface-ipc.ts';
import type { Frontend } from './frontend.ts';
import type { LocalRuntime } from './local-runtime.ts';
import type { RuntimeRestart } from './restart-local-server.ts';
import { describeRuntimeLoss, describeRuntimeStatus } from './runtime-readiness.ts';

/** How a window's page follows the start and tells how far it has got itself. */
export function answerStartupChannels(options: {
  readonly authorizedIpc: AuthorizedIpcRegistrar;
  readonly checks: SenderChecks;
  readonly runtime: LocalRuntime;
  readonly frontend: Frontend;
  readonly restart: Pick<RuntimeRestart, 'failure' | 'restartLocalServer'>;
}): void {
  const { runtime, frontend, restart } = options;
  const ipc = createSurfaceIpc(options.authorizedIpc, options.checks.isWorkspaceWindowSender);

  ipc.handle(STARTUP_CHANNELS.status, async () => {
    if (restart.failure !== undefined) return describeRuntimeLoss(restart.failure);
    const status = await describeRuntimeStatus(runtime.appUrl, runtime.localRuntimeStartupStage);
    // The host has something to do for the first page after the runtime is ready.
    return status.state === 'ready' && !frontend.mayOpen
      ? { ...status, ok: false, state: 'starting' }
      : status;
  });
  ipc.handle(STARTUP_CHANNELS.opening, () => frontend.opening);
  ipc.handle(STARTUP_CHANNELS.retry, () => {
    if (runtime.link.send({ type: 'orvan-runtime:retry' })) return { ok: true };
    if (restart.failure === undefined) return { ok: false, error: 'The local runtime is unavailable.' };
    void restart.restartLocalServer();
    return { ok: true };
  });
  ipc.handle(STARTUP_CHANNELS.initialized, () => {
    runtime.link.send({ type: 'orvan-runtime:renderer-ready' });
    return { ok: true };
  });
  ipc.handle(STARTUP_CHANNELS.navigationReady, ({ view }) => {
    frontend.markNavigationReady(view.window);
    return { ok: true };
  });
}
