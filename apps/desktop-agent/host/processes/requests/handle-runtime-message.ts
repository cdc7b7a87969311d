import { errorMessage } from '#shared/coded-error.ts';
import {
  type HostToRuntimeMessage,
  RUNTIME_REQUEST_ANSWERS,
  type RuntimeNotice,
  type RuntimeRequest,
  type RuntimeRequests,
  type RuntimeRequestType,
  type RuntimeToHostMessage,
} from '#shared/processes/messages.ts';
import { hostLog } from '../../app/host-log.ts';
import type { RuntimePeer } from '../runtime-link.ts';

/**
 * Answers one request of the runtime, failures too, in the answer's own words. Undefined where it wants no answer.
 */
export type RuntimeRequestHandler<Type extends RuntimeRequestType> = (
  request: RuntimeRequest<Type>,
  from: RuntimePeer,
) => Reply<Type> | Promise<Reply<Type>>;

type Reply<Type extends RuntimeRequestType> = RuntimeRequests[Type]['answer'] | undefined;

export type HostAnswers = { readonly [Type in RuntimeRequestType]: RuntimeRequestHandler<Type> };

export type HostListeners = {
  readonly [Notice in RuntimeNotice as Notice['type']]?: (notice: Notice) => unknown;
};

/** Takes every message of a runtime. What it does not know belongs to somebody else or to another version. */
export function createRuntimeMessageHandler(answers: Partial<HostAnswers>, listeners: HostListeners) {
  return function handleRuntimeChildMessage(message: RuntimeToHostMessage, from: RuntimePeer): void {
    if (isRequest(message)) void answer(message, from);
    else if (Object.hasOwn(listeners, message.type)) void hear(message as RuntimeNotice);
  };

  async function answer(request: RuntimeRequest, from: RuntimePeer): Promise<void> {
    const { type, requestId } = request;
    if (!requestId) return;
    try {
      // The table gives each type its own handler, which the compiler cannot follow through a lookup.
      const handler = answers[type] as RuntimeRequestHandler<RuntimeRequestType> | undefined;
      const reply = await handler?.(request, from);
      if (reply)
        from.send({ ...reply, type: RUNTIME_REQUEST_ANSWERS[type], requestId } as HostToRuntimeMessage);
    } catch (error) {
      hostLog.error(`Could not answer ${type}: ${errorMessage(error)}`);
    }
  }

  async function hear(notice: RuntimeNotice): Promise<void> {
    const listener = listeners[notice.type] as ((notice: RuntimeNotice) => unknown) | undefined;
    try {
      await listener?.(notice);
    } catch (error) {
      hostLog.error(`Could not follow ${notice.type}: ${errorMessage(error)}`);
    }
  }
}

function isRequest(message: RuntimeToHostMessage): message is RuntimeRequest {
  return Object.hasOwn(RUNTIME_REQUEST_ANSWERS, message.type);
}
