import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';

import type { HostToRuntimeMessage, RuntimeToHostMessage } from '#shared/processes/messages.ts';

/** One runtime child, as those see it who speak with it. */
export interface RuntimePeer {
  /** False for good once it has ended, been stopped or closed its channel. */
  readonly connected: boolean;
  /** False when it can no longer hear. */
  send(message: HostToRuntimeMessage): boolean;
}

/** The host's end of the channel to whichever runtime runs now. */
export interface RuntimeLink extends RuntimePeer {
  onMessage(listener: (message: RuntimeToHostMessage, from: RuntimePeer) => void): void;
  /** Nothing will come of what this runtime was still asked. Told before another one can be spoken with. */
  onLost(listener: (peer: RuntimePeer) => void): void;
}

export function createRuntimeLink() {
  const events = new EventEmitter<{
    message: [message: RuntimeToHostMessage, from: RuntimePeer];
    lost: [peer: RuntimePeer];
  }>();
  let current: RuntimePeer | undefined;

  /** Makes the child the current runtime; returns how to let go of it. */
  function attach(child: ChildProcess): () => void {
    let lost = false;
    const peer: RuntimePeer = Object.freeze({
      get connected() {
        return !lost && child.connected;
      },
      send(message: HostToRuntimeMessage) {
        if (!peer.connected) return false;
        // The channel may close at any moment; whoever waits for an answer then hears that the runtime is lost.
        child.send(message, undefined, undefined, () => {});
        return true;
      },
    });

    function receive(message: unknown): void {
      if (typeof message !== 'object' || message === null || lost) return;
      events.emit('message', message as RuntimeToHostMessage, peer);
    }

    function letGo(): void {
      if (lost) return;
      lost = true;
      if (current === peer) current = undefined;
      events.emit('lost', peer);
    }

    current = peer;
    child.on('message', receive);
    // Comes after the last message, which the end of the process does not.
    child.once('disconnect', letGo);
    return letGo;
  }

  const link: RuntimeLink = Object.freeze({
    get connected() {
      return current?.connected ?? false;
    },
    send: (message: HostToRuntimeMessage) => current?.send(message) ?? false,
    onMessage: (listener: (message: RuntimeToHostMessage, from: RuntimePeer) => void) =>
      void events.on('message', listener),
    onLost: (listener: (peer: RuntimePeer) => void) => void events.on('lost', listener),
  });

  return { link, attach };
}
