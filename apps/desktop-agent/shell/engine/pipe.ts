import type { Readable, Writable } from 'node:stream';

/** Carries whole messages; says nothing about what they mean. */
export interface Transport {
  send(message: string): void;
  onMessage(listener: (message: string) => void): void;
  onClose(listener: () => void): void;
}

/** The engine's debugging pipe: each message ends with a zero byte. */
export function createPipeTransport(toEngine: Writable, fromEngine: Readable): Transport {
  const messageListeners: ((message: string) => void)[] = [];
  const closeListeners: (() => void)[] = [];
  let unfinished: Buffer[] = [];

  fromEngine.on('data', (chunk: Buffer) => {
    let start = 0;
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      unfinished.push(chunk.subarray(start, end));
      const message = Buffer.concat(unfinished).toString('utf8');
      unfinished = [];
      start = end + 1;
      for (const listener of messageListeners) listener(message);
    }
    if (start < chunk.length) unfinished.push(chunk.subarray(start));
  });
  fromEngine.once('close', () => {
    for (const listener of closeListeners) listener();
  });
  // A broken pipe shows as a closed one, which the process's end reports anyway.
  fromEngine.on('error', () => {});
  toEngine.on('error', () => {});

  return Object.freeze({
    send(message: string) {
      if (toEngine.writable) toEngine.write(`${message}\0`);
    },
    onMessage: (listener: (message: string) => void) => void messageListeners.push(listener),
    onClose: (listener: () => void) => void closeListeners.push(listener),
  });
}
