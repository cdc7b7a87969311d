import { EventEmitter, once } from 'node:events';
import { get, request } from 'node:http';
import type { TLSSocket } from 'node:tls';
import { expect, onTestFinished, test, vi } from 'vitest';

import { createCastDeviceClient } from './cast-device.ts';
import { buildCastQuery, createCastDiscovery, parseCastResponse } from './cast-discovery.ts';
import { type CastMessage, createFrameReader, encodeCastFrame, NAMESPACE } from './cast-messages.ts';
import { pickLocalAddress } from './local-address.ts';
import { createCastStreamServer } from './stream-server.ts';

const MIB = 1024 * 1024;
const message = (payload: unknown, more: Partial<CastMessage> = {}): CastMessage => ({
  sourceId: 'receiver-0',
  destinationId: 'sender-0',
  namespace: NAMESPACE.RECEIVER,
  payload,
  ...more,
});

test('frames arrive whole and in order however they were cut, and nonsense among them is left out', () => {
  const frames = [message({ text: 'ü'.repeat(200) }), message({ type: 'B' })].map(encodeCastFrame);
  const nonsense = Buffer.from([0, 0, 0, 3, 0x32, 1, 0x7b]);
  const bytes = Buffer.concat([frames[0] ?? nonsense, nonsense, frames[1] ?? nonsense]);
  const reader = createFrameReader();
  const read = [...bytes].flatMap((byte) => reader.push(Buffer.from([byte])));
  expect(read).toEqual([message({ text: 'ü'.repeat(200) }), message({ type: 'B' })]);

  const length = (bytes: number) => Buffer.from(Uint32Array.of(bytes).buffer).reverse();
  expect(createFrameReader().push(length(MIB))).toEqual([]);
  expect(() => createFrameReader().push(length(MIB + 1))).toThrow('too large');
});

/** A receiver's end of the connection, which the test plays itself. */
function connectToPretender(options = {}) {
  const socket = Object.assign(new EventEmitter(), {
    destroyed: false,
    write: (frame: Buffer) => sent.push(...reader.push(frame).map(({ payload }) => payload as never)),
    end: vi.fn(),
    destroy() {
      socket.destroyed = true;
    },
  });
  const reader = createFrameReader();
  const sent: { type: string; requestId?: number }[] = [];
  const client = createCastDeviceClient({ connect: () => socket as unknown as TLSSocket, ...options });
  const request = {
    host: '10.0.0.2',
    port: 1,
    appId: 'APP',
    url: 'http://stream',
    contentType: 'video/webm',
  };
  const say = (payload: unknown, more?: Partial<CastMessage>) =>
    socket.emit('data', encodeCastFrame(message(payload, more)));
  const application = { appId: 'APP', sessionId: 's', transportId: 'player' };
  const launched = { type: 'RECEIVER_STATUS', requestId: 0, status: { applications: [application] } };
  const media = (status: object, requestId = 0) =>
    say(
      { type: 'MEDIA_STATUS', requestId, status: [status] },
      { sourceId: 'player', namespace: NAMESPACE.MEDIA },
    );
  const sentTypes = () => sent.map(({ type }) => type);
  const heard = (type: string) => vi.waitFor(() => expect(sentTypes()).toContain(type));
  return { client, socket, say, media, launched, heard, sentTypes, playing: client.play(request) };
}

test('a cast plays once the receiver tells so of this stream, and its end is told', async () => {
  const { client, say, media, launched, heard, playing, sentTypes } = connectToPretender();
  const ended: string[] = [];
  client.onEnded((reason) => ended.push(reason));
  let isPlaying = false;
  void playing.then(() => (isPlaying = true));
  say({ type: 'PING' }, { namespace: NAMESPACE.HEARTBEAT });
  expect(sentTypes()).toEqual(['CONNECT', 'LAUNCH', 'PONG']);
  say(launched);
  await heard('LOAD');

  // Of what somebody else plays there, and of what may be somebody else's.
  media({ playerState: 'PLAYING', media: { contentId: 'http://other' } });
  media({ playerState: 'PLAYING', mediaSessionId: 7 });
  media({ playerState: 'LOADING', mediaSessionId: 7 }, 2);
  await Promise.resolve();
  expect(isPlaying).toBe(false);
  media({ playerState: 'BUFFERING', mediaSessionId: 7 });
  await playing;

  media({ playerState: 'IDLE', idleReason: 'FINISHED' });
  expect(ended).toEqual(['The device stopped playing.']);
});

test('a receiver that says nothing any more has been lost', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { client, say, media, launched, heard, playing } = connectToPretender();
  const ended: string[] = [];
  client.onEnded((reason) => ended.push(reason));
  say(launched);
  await heard('LOAD');
  media({ playerState: 'PLAYING', mediaSessionId: 7 }, 2);
  await playing;
  for (let beats = 0; beats < 9; beats++) {
    vi.advanceTimersByTime(5_000);
    say({ type: 'PONG' }, { namespace: NAMESPACE.HEARTBEAT });
  }
  expect(ended).toEqual([]);
  vi.advanceTimersByTime(30_000);
  expect(ended).toEqual(['Connection to the device was lost.']);
});

test.each([
  ['LAUNCH_ERROR', { type: 'LAUNCH_ERROR', requestId: 1 }, 'The device could not start its player.', false],
  ['LOAD_FAILED', { type: 'LOAD_FAILED', requestId: 2 }, 'The device could not play the cast.', true],
  ['silence', undefined, 'The device did not confirm that its player started.', false],
] as const)('%s fails the cast, and leaves no player running', async (_, reply, error, isLoading) => {
  const { say, launched, heard, playing, sentTypes, socket } = connectToPretender({ requestTimeoutMs: 500 });
  const failed = expect(playing).rejects.toThrow(error);
  if (isLoading) {
    say(launched);
    await heard('LOAD');
  }
  if (reply) say(reply, isLoading ? { sourceId: 'player', namespace: NAMESPACE.MEDIA } : undefined);
  await failed;
  expect(sentTypes().includes('STOP')).toBe(isLoading);
  expect(socket.end).toHaveBeenCalled();
});

/** A response with every record in it; the instance's name is compressed where it comes again. */
function response(text: readonly string[], { srvOnly = false } = {}): Buffer {
  const name = (path: string) =>
    Buffer.concat([
      ...path.split('.').flatMap((label) => [Buffer.from([label.length]), Buffer.from(label)]),
      Buffer.alloc(1),
    ]);
  const record = (owner: Buffer, type: number, data: Buffer) => {
    const head = Buffer.alloc(10);
    head.writeUInt16BE(type);
    head.writeUInt16BE(data.length, 8);
    return Buffer.concat([owner, head, data]);
  };
  const service = name('_googlecast._tcp.local');
  const instance = Buffer.concat([Buffer.from([2]), Buffer.from('TV'), Buffer.from([0xc0, 12])]);
  const header = Buffer.from([0, 0, 0x84, 0, 0, 0, 0, 1, 0, 0, 0, srvOnly ? 1 : 3]);
  return Buffer.concat([
    header,
    record(service, 12, instance),
    record(instance, 33, Buffer.concat([Buffer.from([0, 0, 0, 0, 0x1f, 0x49]), name('tv.local')])),
    record(instance, 16, Buffer.concat(text.map((one) => Buffer.from([one.length, ...Buffer.from(one)])))),
    record(name('tv.local'), 1, Buffer.from([10, 0, 0, 2])),
  ]);
}

test('answers of the network become receivers that can show video', () => {
  const instance = 'TV._googlecast._tcp.local';
  const found = { host: '10.0.0.2', port: 8009 };
  expect(buildCastQuery()).toHaveLength(40);
  expect(parseCastResponse(response(['id=1', 'fn=Kitchen', 'ca=5']))).toEqual([
    { ...found, id: '1', name: 'Kitchen' },
  ]);
  expect(parseCastResponse(response(['=x', 'y']))).toEqual([{ ...found, id: instance, name: 'TV' }]);
  expect(parseCastResponse(response(['ca=4']))).toEqual([]);
  expect(parseCastResponse(response([], { srvOnly: true }))).toEqual([]);
  const loop = Buffer.concat([Buffer.from([0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0]), Buffer.from([0xc0, 12])]);
  for (const broken of [loop, Buffer.alloc(5), response(['id=1']).subarray(0, 70)])
    expect(parseCastResponse(broken)).toEqual([]);
});

test('a search that cannot be sent says so while nothing is known, and forgets receivers in time', async () => {
  let now = 0;
  let isBroken = false;
  const createSocket = () => {
    const socket = Object.assign(new EventEmitter(), {
      bind: (_: number, ready: () => void) => ready(),
      setMulticastInterface() {},
      send(_message: Buffer, _port: number, _address: string, done: (error: Error | null) => void) {
        done(isBroken ? Object.assign(new Error(), { code: 'EPERM' }) : null);
        if (!isBroken) socket.emit('message', response(['id=1', 'fn=Kitchen']));
      },
      close() {},
    });
    return socket as never;
  };
  const discovery = createCastDiscovery({ createSocket, interfaces: () => ['10.0.0.1'], now: () => now });
  const search = discovery.scan(5);
  expect(discovery.scan(9_000)).toBe(search);
  expect(await search).toMatchObject([{ name: 'Kitchen' }]);

  isBroken = true;
  now = 90_000;
  expect(await discovery.scan(5)).toHaveLength(1);
  expect(discovery.getLastError()).toBeNull();
  now = 90_001;
  expect(await discovery.scan(5)).toEqual([]);
  expect(discovery.getLastError()).toBe('EPERM');
});

test('the receiver alone gets the stream, from its first byte for as long as that is kept', async () => {
  const server = createCastStreamServer({
    bindAddress: '127.0.0.1',
    allowedAddresses: ['::ffff:127.0.0.1'],
    maxBacklogBytes: 8,
  });
  onTestFinished(server.stop);
  const { url } = await server.start();
  const ask = async (address: string, method = 'GET') => {
    const [response] = await once(request(address, { method }).end(), 'response');
    response.resume();
    return response.statusCode;
  };
  server.push(Buffer.from('first '));
  const [viewer] = await once(get(url), 'response');
  server.push(Buffer.from('second'));
  let seen = '';
  for await (const chunk of viewer) {
    seen += chunk;
    if (seen.length === 12) break;
  }
  expect(seen).toBe('first second');
  expect(await Promise.all([ask(url), ask(`${url}?x`), ask(url, 'POST'), ask(url, 'OPTIONS')])).toEqual([
    503, 404, 404, 204,
  ]);
  expect(server.getDiagnostics()).toMatchObject({
    capturedBytes: 12,
    streamRequests: 2,
    replayExpired: true,
  });

  const strict = createCastStreamServer({ bindAddress: '127.0.0.1', allowedAddresses: ['10.0.0.2'] });
  onTestFinished(strict.stop);
  expect(await ask((await strict.start()).url)).toBe(403);
});

test('the address that a receiver can reach is the one in its own network', () => {
  const entry = (address: string) => ({ address, netmask: '255.255.255.0', family: 'IPv4', internal: false });
  const interfaces = { tun0: [entry('10.8.0.2')], eth0: [entry('192.168.1.5')] } as never;
  expect(pickLocalAddress('192.168.1.20', interfaces)).toBe('192.168.1.5');
  expect(pickLocalAddress('172.16.0.1', interfaces)).toBe('10.8.0.2');
  expect(pickLocalAddress('192.168.1.20', {})).toBeNull();
});
