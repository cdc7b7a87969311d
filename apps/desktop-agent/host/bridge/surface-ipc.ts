import { boundedIpcArgs } from './argument-bounds.ts';
import type {
  AuthorizedIpcRegistrar,
  IpcChannel,
  IpcHandler,
  IpcOptions,
  QuestionOptions,
  RequestOptions,
  SenderPolicy,
} from './authorized-ipc.ts';

/** The channels of one kind of page. Arguments are bounded unless a channel brings a check of its own. */
export interface SurfaceIpc<Channel extends IpcChannel = IpcChannel> {
  handle(channel: Channel, handler: IpcHandler, options?: RequestOptions): void;
  on(channel: Channel, handler: IpcHandler, options?: IpcOptions): void;
  sync(channel: Channel, handler: IpcHandler, options?: QuestionOptions): void;
}

export function createSurfaceIpc<Channel extends IpcChannel = IpcChannel>(
  ipc: AuthorizedIpcRegistrar,
  policy: SenderPolicy,
): SurfaceIpc<Channel> {
  return Object.freeze({
    handle: (channel: IpcChannel, handler: IpcHandler, options?: RequestOptions) =>
      ipc.handle(channel, policy, handler, bounded(options)),
    on: (channel: IpcChannel, handler: IpcHandler, options?: IpcOptions) =>
      ipc.on(channel, policy, handler, bounded(options)),
    sync: (channel: IpcChannel, handler: IpcHandler, options?: QuestionOptions) =>
      ipc.sync(channel, policy, handler, bounded(options)),
  });
}

function bounded<Options extends IpcOptions>(options?: Options) {
  return { ...options, validate: options?.validate ?? boundedIpcArgs };
}
