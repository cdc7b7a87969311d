/*
 * Runs a Cast receiver inside the test process, on two optional npm packages: one speaks the Cast
 * protocol, the other announces the service on the local network. Both are looked up when the
 * module loads, and `hasCastReceiver` has to be true before `startCastReceiver` is called. The
 * receiver makes a certificate, listens, and only then advertises its port. A `LOAD` from a sender
 * makes it fetch the media, and the first bytes settle `loaded`.
 */
import { execFile } from 'node:child_process';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { promisify } from 'node:util';

import { findOptionalPeer, npmPeer } from './peer.ts';

interface Message {
  readonly type: string;
  readonly requestId?: number;
  readonly media?: { readonly contentId: string };
}

/**
 * The packages are loaded at run time and come without types; the interfaces here describe only
 * the parts that are used.
 */
interface CastServer {
  listen(port: number, host: string, ready: () => void): void;
  on(
    event: 'message',
    hear: (clientId: string, source: string, destination: string, namespace: string, data: string) => void,
  ): void;
  send(clientId: string, source: string, destination: string, namespace: string, data: string): void;
  readonly server: { address(): { readonly port: number } };
  close(): void;
}

interface Responder {
  createService(service: object): { advertise(): Promise<void> };
  shutdown(): Promise<void>;
}

const [wire, names] = await Promise.all([
  findOptionalPeer(npmPeer('castv2', '0.1.10')),
  findOptionalPeer(npmPeer('@homebridge/ciao', '1.4.2')),
]);

export const hasCastReceiver = wire !== undefined && names !== undefined;

export interface CastReceiverPeer {
  /** Settles with the first bytes of the stream that a sender had it load. */
  readonly loaded: Promise<Buffer>;
  /** What senders have asked for, in order. */
  readonly heard: readonly string[];
  close(): Promise<void>;
}

/**
 * A sender takes `transportId` from the reply to `LAUNCH` and addresses its media messages to it.
 */
const SESSION = { appId: 'CC1AD845', sessionId: 'session', transportId: 'player' };

/** A television made of other people's implementations of both protocols. Only for a network of the test's own. */
export async function startCastReceiver(options: {
  readonly name: string;
  /** Of the interface on which it lives. */
  readonly address: string;
  readonly network: string;
  readonly folder: string;
  readonly enoughBytes: number;
}): Promise<CastReceiverPeer> {
  const { name, address, network, folder, enoughBytes } = options;
  // Resolves inside the folder where the peer was found, so neither package has to be a dependency
  // of this project.
  const load = (peer: string | undefined, path: string) =>
    createRequire(import.meta.url)(join(peer ?? '', 'node_modules', path));
  const { Server } = load(wire, 'castv2');
  const { getResponder } = load(names, '@homebridge/ciao');
  const heard: string[] = [];
  const loaded = Promise.withResolvers<Buffer>();

  const server: CastServer = new Server(await createCertificate(folder));
  // Port 0 lets the system choose a free one. It can be read only once the server listens, so
  // advertising has to wait for this.
  await new Promise<void>((resolve) => server.listen(0, address, resolve));
  server.on('message', async (client, source, destination, namespace, data) => {
    const { type, requestId, media }: Message = JSON.parse(data);
    // Heartbeats depend on timing, so they are left out to keep `heard` the same from run to run.
    if (type !== 'PING' && type !== 'PONG') heard.push(type);
    // Source and destination change places on the way back, and the request's id is returned so
    // that the sender can match the answer to its question.
    const answer = (reply: object) =>
      server.send(client, destination, source, namespace, JSON.stringify({ requestId, ...reply }));
    if (type === 'PING') answer({ type: 'PONG' });
    if (type === 'LAUNCH') answer({ type: 'RECEIVER_STATUS', status: { applications: [SESSION] } });
    if (type !== 'LOAD' || !media) return;
    const stream = await fetch(media.contentId);
    // Sent as soon as the response has begun, so the sender needn't wait until enough of the body
    // has been read.
    answer({ type: 'MEDIA_STATUS', status: [{ mediaSessionId: 1, playerState: 'BUFFERING', media }] });
    // Not awaited, and a promise settles once: a later `LOAD` is answered too but can't change
    // `loaded`.
    readStart(stream, enoughBytes).then(loaded.resolve, loaded.reject);
  });

  const responder: Responder = getResponder({ interface: network });
  const { port } = server.server.address();
  const txt = { id: 'receiver-1', fn: name, ca: '5' };
  await responder.createService({ name: 'Receiver-1', type: 'googlecast', port, txt }).advertise();
  return Object.freeze({
    loaded: loaded.promise,
    heard,
    async close() {
      server.close();
      await responder.shutdown();
    },
  });
}

async function readStart(response: Response, enoughBytes: number): Promise<Buffer> {
  const pieces: Buffer[] = [];
  for await (const piece of response.body ?? []) {
    pieces.push(Buffer.from(piece));
    // Whole pieces are kept, so the result can be longer than asked: for 10 bytes, two pieces of 6
    // give 12. A stream that ends early gives less. Leaving the loop cancels the rest of the body.
    if (Buffer.concat(pieces).length >= enoughBytes) break;
  }
  return Buffer.concat(pieces);
}

async function createCertificate(folder: string): Promise<{ key: Buffer; cert: Buffer }> {
  const { readFile } = await import('node:fs/promises');
  const [key, cert] = [join(folder, 'receiver.key'), join(folder, 'receiver.pem')];
  const about = ['-x509', '-newkey', 'rsa:2048', '-nodes', '-days', '2', '-subj', '/CN=receiver'];
  // Needs `openssl` on the machine. `-x509` makes the certificate self-signed, and `-nodes` leaves
  // the key without a passphrase, so the server can use it as it is.
  await promisify(execFile)('openssl', ['req', ...about, '-keyout', key, '-out', cert]);
  return { key: await readFile(key), cert: await readFile(cert) };
}
