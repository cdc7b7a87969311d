import { randomUUID } from 'node:crypto';

import { scheduleQuietly } from '#common/schedule.ts';
import {
  type HostToRuntimeMessage,
  RUNTIME_REQUEST_ANSWERS,
  type RuntimeRequestAnswer,
  type RuntimeRequests,
  type RuntimeRequestType,
  type RuntimeToHostMessage,
} from '#shared/processes/messages.ts';

/** The runtime's end of the channel to the host that started it. Without a host nothing leaves and nothing comes. */
export interface HostLink {
  /** A host started this process, whether or not it is still there. */
  readonly present: boolean;
  readonly connected: boolean;
  /** A message that cannot be delivered is lost: the host is gone. */
  send(message: RuntimeToHostMessage): void;
  /**
   * Resolves null when the time is up or the host is gone; fails when the request could not be sent. Without a
   * time it waits, as long as the user takes to answer what the host asks. The id is given by whoever names the
   * request again later.
   */
  request<Type extends RuntimeRequestType>(
    type: Type,
    fields: RuntimeRequests[Type]['fields'],
    timeoutMs?: number,
    requestId?: string,
  ): Promise<RuntimeRequestAnswer<Type> | null>;
  /** Hears every message; a listener acts only on the types it knows. */
  listen(listener: (message: HostToRuntimeMessage) => void): () => void;
  onDisconnect(listener: () => void): () => void;
}

/** The part of a process that the link needs. */
export type HostChannel = Pick<NodeJS.Process, 'connected' | 'send' | 'on' | 'off'>;

export function createHostLink(channel: HostChannel): HostLink {
  const waiting = new Map<string, (answer: HostToRuntimeMessage | null) => void>();
  const listeners = new Set<(message: HostToRuntimeMessage) => void>();

  if (channel.send) {
    channel.on('message', (message: HostToRuntimeMessage) => {
      if (typeof message !== 'object' || message === null) return;
      if ('requestId' in message) waiting.get(waitingKey(message.type, message.requestId))?.(message);
      for (const listener of listeners) listener(message);
    });
    channel.on('disconnect', () => {
      for (const settle of waiting.values()) settle(null);
    });
  }

  return Object.freeze({
    present: channel.send !== undefined,

    get connected() {
      return channel.connected === true;
    },

    send(message) {
      if (channel.connected) channel.send?.(message, undefined, undefined, () => {});
    },

    async request(type, fields, timeoutMs, requestId = randomUUID()) {
      const key = waitingKey(RUNTIME_REQUEST_ANSWERS[type], requestId);
      const { promise, resolve, reject } = Promise.withResolvers<HostToRuntimeMessage | null>();
      const disarm = timeoutMs === undefined ? () => {} : scheduleQuietly(() => resolve(null), timeoutMs);
      waiting.set(key, resolve);
      try {
        channel.send?.(
          { type, requestId, ...fields },
          undefined,
          undefined,
          (error) => error && reject(error),
        );
        // The key names the answer's type, so what was put under it is that answer.
        return (await promise) as RuntimeRequestAnswer<typeof type> | null;
      } finally {
        disarm();
        waiting.delete(key);
      }
    },

    listen(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },

    onDisconnect(listener) {
      if (!channel.send) return () => {};
      channel.on('disconnect', listener);
      return () => channel.off('disconnect', listener);
    },
  } satisfies HostLink);
}

function waitingKey(answerType: string, requestId: string): string {
  return `${answerType} ${requestId}`;
}
