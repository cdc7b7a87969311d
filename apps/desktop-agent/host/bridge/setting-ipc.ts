import {
  BRIDGE_ORVAN_BROWSER_METHOD_CHANNELS,
  type SynchronousHostMethod,
} from '#shared/bridge/host-methods.ts';
import type { MethodResult, TypedMethod } from '#shared/contracts/host.ts';
import type { AuthorizedIpcRegistrar } from './authorized-ipc.ts';
import type { BridgeHandlerRegistry } from './handler-registry.ts';
import type { SenderChecks } from './sender-checks.ts';
import { createSurfaceIpc } from './surface-ipc.ts';

/** Settings that pages read and write in one breath, while they wait. */
export interface SettingIpc {
  /** `refused` is what a page gets that may not ask, or asked wrongly. */
  answer<Method extends SynchronousHostMethod & TypedMethod>(
    method: Method,
    handler: (...args: unknown[]) => MethodResult<Method>,
    refused: MethodResult<Method> & (null | false),
  ): void;
}

export function createSettingIpc(options: {
  readonly authorizedIpc: AuthorizedIpcRegistrar;
  readonly handlers: BridgeHandlerRegistry;
  readonly checks: SenderChecks;
}): SettingIpc {
  const ipc = createSurfaceIpc(options.authorizedIpc, options.checks.isAuthorizedBridgeSender);

  function answer(
    method: SynchronousHostMethod,
    handler: (...args: unknown[]) => unknown,
    refused: null | false,
  ) {
    const channel = BRIDGE_ORVAN_BROWSER_METHOD_CHANNELS[method];
    ipc.sync(channel, (_sender, ...args) => handler(...args), {
      deniedValue: refused,
      invalidValue: refused,
    });
    options.handlers.record(channel, { event: 'none', handler });
  }

  return Object.freeze({ answer });
}
