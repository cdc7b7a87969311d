import { once } from 'node:events';
import { createServer } from 'node:net';

// Below the range from which the system gives ports to whoever asks for any: there, another test could get this one
// before the server that it is for has begun to listen. Above the ports that browsers refuse.
const FIRST = 11_000;
const COUNT = 20_000;

/** A port for a server that can't choose one by itself. */
export async function findFreePort(): Promise<number> {
  for (;;) {
    const port = FIRST + Math.floor(Math.random() * COUNT);
    const server = createServer().listen(port, '127.0.0.1');
    const isFree = await once(server, 'listening').then(
      () => true,
      () => false,
    );
    if (!isFree) continue;
    await new Promise((closed) => server.close(closed));
    return port;
  }
}
