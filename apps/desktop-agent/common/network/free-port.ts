import { once } from 'node:events';
import { createServer } from 'node:net';

// Below the range from which the system gives ports to whoever asks for any: there, another program could get this one
// before the server that it is for has begun to listen. Above the ports that browsers refuse.
const FIRST = 11_000;
const COUNT = 20_000;
const MOST_TRIES = 100;

/** A loopback port for a server in another process, which cannot choose one by itself. */
export async function findFreePort(): Promise<number> {
  for (let tries = 1; ; tries++) {
    const port = FIRST + Math.floor(Math.random() * COUNT);
    const probe = createServer().listen(port, '127.0.0.1');
    try {
      await once(probe, 'listening');
    } catch (error) {
      if (tries < MOST_TRIES) continue;
      throw error;
    }
    probe.close();
    await once(probe, 'close');
    return port;
  }
}
