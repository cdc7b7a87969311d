import { BRIDGE_CALL_CHANNEL } from '#shared/bridge/protocol.ts';
import type { Messages, PageScript, Windows } from '#shell/types/index.ts';
import { type ApiCalls, createApiCalls } from './api-calls.ts';
import { type AuthorizedIpcRegistrar, createAuthorizedIpcRegistrar } from './authorized-ipc.ts';
import { createBridgeDispatcher } from './dispatcher.ts';
import { createBridgeHandlerRegistry } from './handler-registry.ts';
import { createHostEvents, type HostEvents } from './host-events.ts';
import { createMainIpc, type MainIpc } from './main-ipc.ts';
import { pageBridgeScript } from './page/page-bridge.ts';
import { createRuntimeCalls, type RuntimeCalls, type RuntimeSender } from './runtime-calls.ts';
import { createRuntimePosts, type RuntimePosts } from './runtime-posts.ts';
import { createSenderChecks, type SenderChecks } from './sender-checks.ts';
import { createSettingIpc, type SettingIpc } from './setting-ipc.ts';
import type { BridgeSurfaces } from './surfaces.ts';

export interface Bridge {
  /** For channels with a rule of their own on who may use them. */
  readonly authorizedIpc: AuthorizedIpcRegistrar;
  /** For the operations behind the bridge's methods. */
  readonly mainIpc: MainIpc;
  readonly settingIpc: SettingIpc;
  readonly checks: SenderChecks;
  readonly events: HostEvents;
  readonly apiCalls: Pick<ApiCalls, 'forwardBridgeApiCall'>;
  readonly posts: RuntimePosts;
  /** For the pages of the UI, ahead of their own scripts. It offers the methods that are answered by now. */
  pageScript(): PageScript;
  /** Whoever runs the runtime child tells these of its messages and its end. */
  readonly runtime: Pick<RuntimeCalls, 'receive' | 'runtimeExited'>;
}

/** Opens the one guarded road between UI pages, host and runtime. To be called before the first window exists. */
export function createBridge(options: {
  readonly shell: { readonly messages: Messages; readonly windows: Pick<Windows, 'on'> };
  readonly surfaces: BridgeSurfaces;
  readonly runtime: RuntimeSender;
  /** Settles when a runtime that has died is replaced, or can't be. Undefined while there is nothing to wait for. */
  readonly runtimeAbsence?: () => Promise<void> | undefined;
}): Bridge {
  const { shell, surfaces } = options;
  const authorizedIpc = createAuthorizedIpcRegistrar(
    shell.messages,
    (rejection) => console.warn(JSON.stringify({ level: 'warn', event: 'ipc_rejected', ...rejection })),
    () => surfaces.frontendAbsence,
  );
  const checks = createSenderChecks(surfaces);
  const handlers = createBridgeHandlerRegistry({ getMainContents: () => surfaces.currentWindow?.page });
  const events = createHostEvents(surfaces, checks);
  const runtime = createRuntimeCalls(options.runtime);
  const apiCalls = createApiCalls(runtime, events, options.runtimeAbsence);

  // The envelope has bounds of its own, larger than those of other channels.
  authorizedIpc.handle(
    BRIDGE_CALL_CHANNEL,
    checks.isAuthorizedBridgeSender,
    createBridgeDispatcher({ surfaces, handlers, apiCalls }),
    { validate: (args) => args.length === 1 },
  );
  shell.windows.on('closed', (window) => {
    // What was asked of the voice overlay is finished even when it has gone.
    if (window !== surfaces.voiceOverlay) apiCalls.cancelCallsOf(window.page);
  });

  return Object.freeze({
    authorizedIpc,
    mainIpc: createMainIpc({ authorizedIpc, handlers, checks, surfaces }),
    settingIpc: createSettingIpc({ authorizedIpc, handlers, checks }),
    checks,
    events,
    apiCalls,
    posts: createRuntimePosts(runtime),
    pageScript: () => pageBridgeScript({ isAnswered: (channel) => handlers.get(channel) !== undefined }),
    runtime,
  });
}
