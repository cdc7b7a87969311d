import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import { type WebSocket, WebSocketServer } from 'ws';

import { createNativeBrowserTransport } from './transport.ts';

/** A debugging endpoint that tells the socket's address as the test says. */
async function startEndpoint(socketAddress = (port: number) => `ws://127.0.0.1:${port}/browser`) {
  const server = createServer((_, response) =>
    response.end(JSON.stringify({ webSocketDebuggerUrl: socketAddress(port) })),
  );
  const sockets = new WebSocketServer({ server });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  onTestFinished(() => void server.close().closeAllConnections());
  return { url: `http://127.0.0.1:${port}`, connection: once(sockets, 'connection') as Promise<[WebSocket]> };
}

test.each([
  'ws://example.com/x',
  'wss://127.0.0.1/x',
  'https://127.0.0.1',
  'ws://me:pw@localhost/x',
  'nonsense',
])('it does not connect to %s', (endpoint) =>
  expect(createNativeBrowserTransport(endpoint)).rejects.toThrow('requires a loopback CDP endpoint'),
);

test('discovery cannot send it to another port', async () => {
  const { url } = await startEndpoint((port) => `ws://127.0.0.1:${port + 1}/browser`);
  await expect(createNativeBrowserTransport(url)).rejects.toThrow('returned an invalid endpoint');
});

test('no target waits for it, the library never hears of that, and nonsense ends the connection', async () => {
  const { url, connection } = await startEndpoint();
  const transport = Object.assign(await createNativeBrowserTransport(url), {
    onmessage: vi.fn(),
    onclose: vi.fn(),
  });
  const [socket] = await connection;
  const next = async () => JSON.parse(String((await once(socket, 'message'))[0]));

  transport.send({
    id: 1,
    method: 'Target.setAutoAttach',
    params: { flatten: true, waitForDebuggerOnStart: true },
  });
  expect((await next()).params).toEqual({ flatten: true, waitForDebuggerOnStart: false });

  const attached = {
    method: 'Target.attachedToTarget',
    params: { sessionId: 'S', targetInfo: { type: 'page' } },
  };
  socket.send(JSON.stringify(attached));
  expect(await next()).toMatchObject({ id: -1, sessionId: 'S', method: 'Runtime.runIfWaitingForDebugger' });
  expect(transport.announcePages()).toBe(1);
  socket.send('{"id":-1,"result":{}}');
  socket.send('not JSON');
  await once(socket, 'close');
  expect(transport.onmessage.mock.calls).toEqual([[attached]]);
  expect(transport.onclose).toHaveBeenCalledOnce();
  expect(() => transport.send({ id: 2 })).toThrow('Native browser connection is closed.');
});
