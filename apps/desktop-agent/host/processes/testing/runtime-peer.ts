import type { HostToRuntimeMessage } from '#shared/processes/messages.ts';

/** A runtime that keeps what it is told. */
export function createPeer() {
  const heard: HostToRuntimeMessage[] = [];
  return { heard, connected: true, send: (message: HostToRuntimeMessage) => heard.push(message) > 0 };
}
