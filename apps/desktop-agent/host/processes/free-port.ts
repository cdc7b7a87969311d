import { once } from 'node:events';
import { createServer } from 'node:net';

const FALLBACK_PORT = 4787;

/** A loopback port that is free at this moment. Whoever takes it must be ready to find it taken after all. */
export async function findAvailablePort(): Promise<number> {
  const probe = createServer();
  probe.listen(0, '127.0.0.1');
  await once(probe, 'listening');
  const address = probe.address();
  probe.close();
  await once(probe, 'close');
  return typeof address === 'object' && address ? address.port : FALLBACK_PORT;
}
