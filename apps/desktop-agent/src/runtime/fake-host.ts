import { EventEmitter } from 'node:events';

import type { HostToRuntimeMessage, RuntimeToHostMessage } from '#shared/processes/messages.ts';
import type { HostChannel } from './host-link.ts';

export interface FakeHost {
  readonly channel: HostChannel;
  readonly heard: RuntimeToHostMessage[];
  /** What it has heard of one type. */
  of<Type extends RuntimeToHostMessage['type']>(type: Type): Extract<RuntimeToHostMessage, { type: Type }>[];
  say(message: HostToRuntimeMessage): void;
  leave(): void;
  /** It is gone, and the channel has not told yet. */
  breakPipe(): void;
}

/** The host's end of the channel, for tests without a host. */
export function createFakeHost(): FakeHost {
  const heard: RuntimeToHostMessage[] = [];
  const events = new EventEmitter();
  const channel = Object.assign(events, {
    connected: true,
    send: (message: RuntimeToHostMessage) => heard.push(message) > 0,
  });

  return {
    channel: channel as unknown as HostChannel,
    heard,
    of: (type) =>
      heard.filter(
        (message): message is Extract<typeof message, { type: typeof type }> => message.type === type,
      ),
    say: (message) => void events.emit('message', message),
    breakPipe() {
      channel.send = (...args: unknown[]) => {
        (args.at(-1) as (error: Error) => void)(new Error('write EPIPE'));
        return false;
      };
    },
    leave() {
      channel.connected = false;
      events.emit('disconnect');
    },
  };
}
