import { BRAND_NAME } from '#shared/brand-config.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { Messages, Sender } from '#shell/types/index.ts';
import { hostLog } from '../app/host-log.ts';

export type IpcChannel = `orvan-${string}`;

/**
 * Whether this sender may use a channel, asked for every message. It answers at once: only `true` lets the message in.
 */
export type SenderPolicy = (sender: Sender) => boolean;
export type IpcHandler = (sender: Sender, ...args: unknown[]) => unknown;

export interface IpcOptions {
  readonly validate?: (args: readonly unknown[]) => boolean;
}

export interface RequestOptions extends IpcOptions {
  readonly deniedResult?: unknown;
  readonly invalidResult?: unknown;
}

export interface QuestionOptions extends IpcOptions {
  readonly deniedValue?: unknown;
  readonly invalidValue?: unknown;
}

export interface IpcRejection {
  readonly channel: string;
  readonly reason: 'unauthorized_sender' | 'invalid_payload';
}

/** The only way to let pages reach the host: no channel without a rule on who may use it. */
export interface AuthorizedIpcRegistrar {
  /** Requests; the sender gets the handler's result. */
  handle(channel: IpcChannel, policy: SenderPolicy, handler: IpcHandler, options?: RequestOptions): void;
  /** One-way messages. */
  on(channel: IpcChannel, policy: SenderPolicy, handler: IpcHandler, options?: IpcOptions): void;
  /** Questions that block the page until the value is there. */
  sync(channel: IpcChannel, policy: SenderPolicy, handler: IpcHandler, options?: QuestionOptions): void;
}

const DENIED = Object.freeze({ ok: false, error: 'unauthorized_ipc_sender' });
const INVALID = Object.freeze({ ok: false, error: 'invalid_ipc_payload' });

export function createAuthorizedIpcRegistrar(
  messages: Messages,
  onRejected: (rejection: IpcRejection) => void = () => {},
  /** While the UI has no address, its pages can't be told from others: what they ask waits for that. */
  frontendAbsence: () => Promise<void> | undefined = () => undefined,
): AuthorizedIpcRegistrar {
  function handle(
    channel: IpcChannel,
    policy: SenderPolicy,
    handler: IpcHandler,
    options: RequestOptions = {},
  ): void {
    const { deniedResult = DENIED, invalidResult = INVALID } = options;
    const refusal = refusalOf(channel, policy, handler, options);
    const take: IpcHandler = (sender, ...args) => {
      const reason = refusal(sender, args);
      if (reason) return reason === 'unauthorized_sender' ? deniedResult : invalidResult;
      return handler(sender, ...args);
    };
    messages.handle(channel, (sender, ...args) => {
      const absence = frontendAbsence();
      if (!absence || holds(() => policy(sender))) return take(sender, ...args);
      return absence.then(() => take(sender, ...args));
    });
  }

  function on(
    channel: IpcChannel,
    policy: SenderPolicy,
    handler: IpcHandler,
    options: IpcOptions = {},
  ): void {
    const refusal = refusalOf(channel, policy, handler, options);
    messages.on(channel, (sender, ...args) => {
      if (!refusal(sender, args)) handler(sender, ...args);
    });
  }

  function sync(
    channel: IpcChannel,
    policy: SenderPolicy,
    handler: IpcHandler,
    options: QuestionOptions = {},
  ): void {
    const { deniedValue = null, invalidValue = null } = options;
    const refusal = refusalOf(channel, policy, handler, options);
    messages.answer(channel, (sender, ...args) => {
      const reason = refusal(sender, args);
      if (reason) return reason === 'unauthorized_sender' ? deniedValue : invalidValue;
      try {
        return handler(sender, ...args);
      } catch (error) {
        // The page stands still until it has a value it knows how to read.
        hostLog.error(`${channel} failed: ${errorMessage(error)}`);
        return deniedValue;
      }
    });
  }

  function refusalOf(channel: IpcChannel, policy: SenderPolicy, handler: IpcHandler, options: IpcOptions) {
    assertRegistration(channel, policy, handler);
    const { validate = () => true } = options;
    return (sender: Sender, args: readonly unknown[]): IpcRejection['reason'] | undefined => {
      const reason = !holds(() => policy(sender))
        ? 'unauthorized_sender'
        : !holds(() => validate(args))
          ? 'invalid_payload'
          : undefined;
      // What a page says while it closes comes too late, and is nothing to warn of.
      if (reason && !sender.view.state.closed) onRejected({ channel, reason });
      return reason;
    };
  }

  return Object.freeze({ handle, on, sync });
}

/**
 * Whether a check allows something. One that fails refuses; so does one that answers anything but `true`, a
 * promise included.
 */
function holds(check: () => boolean): boolean {
  try {
    return check() === true;
  } catch {
    return false;
  }
}

function assertRegistration(channel: string, policy: unknown, handler: unknown): void {
  if (!channel.startsWith('orvan-')) throw new Error(`An ${BRAND_NAME} IPC channel is required.`);
  if (typeof policy !== 'function') {
    throw new Error(`IPC channel ${channel} requires an authorization policy.`);
  }
  if (typeof handler !== 'function') throw new Error(`IPC channel ${channel} requires a handler.`);
}
