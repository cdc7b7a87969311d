// Leads every HTTPS connection of a process to one plain server on the loopback interface, which so stands in for the
// whole internet. The code under test is the real one, public addresses and all. As a process's `--import`, it diverts
// to the port that `TEST_INTERNET_PORT` names.
import net from 'node:net';
import tls from 'node:tls';

/** A public-looking name that is really looked up, and turns out to be this machine. */
export const PRIVATE_HOST = 'intranet.example.net';

/** Returns what undoes it. */
export function divertTls(port: number): () => void {
  const { connect } = tls;
  const diverted = (options: tls.ConnectionOptions) => {
    if (options.host === PRIVATE_HOST) return connect({ ...options, host: 'localhost', port });
    const socket = net.connect(port, '127.0.0.1', () => socket.emit('secureConnect'));
    return socket;
  };
  Object.assign(tls, { connect: diverted });
  return () => void Object.assign(tls, { connect });
}

if (process.env.TEST_INTERNET_PORT) divertTls(Number(process.env.TEST_INTERNET_PORT));
