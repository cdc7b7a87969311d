import type { HandlerArguments, MethodAt, MethodChannel, MethodResult } from '#shared/contracts/host.ts';
import type { Sender } from '#shell/types/index.ts';
import type { AuthorizedIpcRegistrar, IpcChannel, RequestOptions } from './authorized-ipc.ts';
import type { BridgeHandlerRegistry, Caller, CallerHandler, SenderHandler } from './handler-registry.ts';
import type { SenderChecks } from './sender-checks.ts';
import { createSurfaceIpc } from './surface-ipc.ts';
import { type BridgeSurfaces, inWindowOf } from './surfaces.ts';

type Result<Channel extends MethodChannel> = MethodResult<MethodAt<Channel>>;
type Answers<Channel extends MethodChannel> = Result<Channel> | Promise<Result<Channel>>;

/** Answers a host method with the arguments and the result that its area's contract gives it. */
export type MethodHandler<Who, Channel extends MethodChannel, Answer = Answers<Channel>> = (
  who: Who,
  ...args: HandlerArguments<MethodAt<Channel>>
) => Answer;

type NamesIn<Value> = Value extends readonly unknown[] ? never : Value extends object ? keyof Value : never;

/** A member that the contract doesn't know is mostly one of its own under a wrong name. */
type WithoutSurplus<Answer, Known> = [Exclude<NamesIn<Answer>, NamesIn<Known>>] extends [never]
  ? unknown
  : { readonly unknownToTheContract: Exclude<NamesIn<Answer>, NamesIn<Known>> };

/** Where the host's operations are registered: whatever is handled here also answers the bridge's methods. */
export interface MainIpc {
  /** The handler works for the current window, which is the caller's own whenever that is a shell window, until it first waits. */
  handle<Channel extends MethodChannel, Answer extends Answers<Channel>>(
    channel: Channel,
    handler: MethodHandler<Caller, NoInfer<Channel>, Answer> &
      WithoutSurplus<Awaited<Answer>, Result<NoInfer<Channel>>>,
    options?: RequestOptions,
  ): void;
  /** The same for work that is bound to the page that asked. */
  handleForCaller<Channel extends MethodChannel, Answer extends Answers<Channel>>(
    channel: Channel,
    handler: MethodHandler<Sender, NoInfer<Channel>, Answer> &
      WithoutSurplus<Awaited<Answer>, Result<NoInfer<Channel>>>,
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
  return Object.freeze({ handle, handleForCaller }) as unknown as MainIpc;
}
