import type { HandlerArguments, MethodAt, MethodChannel, MethodResult } from '#shared/contracts/host.ts';
import type { Sender } from '#shell/types/index.ts';
import type { AuthorizedIpcRegistrar, IpcChannel, RequestOptions } from './authorized-ipc.ts';
import type { BridgeHandlerRegistry, Caller, CallerHandler, SenderHandler } from './handler-registry.ts';
import type { SenderChecks } from './sender-checks.ts';
import { createSurfaceIpc } from './surface-ipc.ts';
import { type BridgeSurfaces, inWindowOf } from './surfaces.ts';

/** Answers a host method with the arguments and the result that its area's contract gives it. */
export type MethodHandler<Who, Channel extends MethodChannel> = (
  who: Who,
  ...args: HandlerArguments<MethodAt<Channel>>
) => MethodResult<MethodAt<Channel>> | Promise<MethodResult<MethodAt<Channel>>>;

/** Where the host's operations are registered: whatever is handled here also answers the bridge's methods. */
export interface MainIpc {
  /** The handler works for the current window, which is the caller's own whenever that is a shell window, until it first waits. */
  handle<Channel extends MethodChannel>(
    channel: Channel,
    handler: NoInfer<MethodHandler<Caller, Channel>>,
    options?: RequestOptions,
  ): void;
  /** The same for work that is bound to the page that asked. */
  handleForCaller<Channel extends MethodChannel>(
    channel: Channel,
    handler: NoInfer<MethodHandler<Sender, Channel>>,
    options?: RequestOptions,
  ): void;
}

export function createMainIpc(options: {
  readonly authorizedIpc: AuthorizedIpcRegistrar;
  readonly handlers: BridgeHandlerRegistry;
  readonly checks: SenderChecks;
  readonly surfaces: BridgeSurfaces;
}): MainIpc {
  const { authorizedIpc, handlers, checks, surfaces } = options;
  const ipc = createSurfaceIpc(authorizedIpc, checks.isWorkspaceWindowSender);

  function handle(channel: IpcChannel, handler: CallerHandler, requestOptions?: RequestOptions): void {
    ipc.handle(channel, inOwnWindow(handler), requestOptions);
    handlers.record(channel, { event: 'main-window', handler });
  }

  function handleForCaller(
    channel: IpcChannel,
    handler: SenderHandler,
    requestOptions?: RequestOptions,
  ): void {
    ipc.handle(channel, inOwnWindow(handler), requestOptions);
    handlers.record(channel, { event: 'caller', handler });
  }

  function inOwnWindow(handler: SenderHandler): SenderHandler {
    return (sender: Sender, ...args) => inWindowOf(surfaces, sender.view, () => handler(sender, ...args));
  }

  // Only our own pages get this far, and the same contracts hold them to the arguments.
  return Object.freeze({ handle, handleForCaller }) as MainIpc;
}
