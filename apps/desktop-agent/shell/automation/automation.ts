import type { IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { WebSocket, WebSocketServer } from 'ws';
import { isForOwnListener } from '#shared/processes/own-listener.ts';
import { shellError } from '../engine/errors.ts';
import type { Internals } from '../internals.ts';
import type { Automation, AutomationEndpoint, AutomationOptions, PageView, Views } from '../types/index.ts';
import { type Client, createClient } from './client.ts';

export function createAutomation({ engine, sessions }: Internals, views: Views): Automation {
  async function open(options: AutomationOptions): Promise<AutomationEndpoint> {
    const server = await listen(options);
    const { port } = server.address() as AddressInfo;
    const clients = new Map<WebSocket, Client>();

    server.on('connection', (socket) => {
      const client = createClient({
        engine,
        sessions,
        views,
        options,
        send: (message) => socket.send(message),
      });
      clients.set(socket, client);
      // Messages that come too early wait for the client's place in the engine; their order stays.
      socket.on('message', (message) => {
        client.ready.then(() => client.receive(String(message))).catch(() => socket.terminate());
      });
      client.ready.catch(() => socket.terminate());
      socket.on('error', () => socket.terminate());
      socket.on('close', () => {
        clients.delete(socket);
        client.close();
      });
    });

    const look = (view: PageView) => {
      for (const client of clients.values()) client.look(view);
    };
    const offs = [
      sessions.prepare(({ view, kind }) => {
        if (kind !== 'page') return;
        // The page waits for this step, and nobody has seen the view yet.
        queueMicrotask(() => look(view));
        view.on('navigation-started', ({ mainFrame }) => mainFrame && look(view));
        view.on('committed', ({ mainFrame }) => mainFrame && look(view));
        view.on('crashed', () => look(view));
      }),
      engine.onEnd(() => {
        for (const socket of clients.keys()) socket.terminate();
      }),
    ];

    return Object.freeze({
      url: `ws://127.0.0.1:${port}/${options.secret}`,
      async close() {
        for (const off of offs) off();
        for (const socket of clients.keys()) socket.terminate();
        await new Promise((resolve) => server.close(resolve));
      },
    });
  }

  return Object.freeze({ open });
}

async function listen({ port, secret }: AutomationOptions): Promise<WebSocketServer> {
  const { WebSocketServer } = await import('ws');
  return new Promise((resolve, reject) => {
    const server = new WebSocketServer({
      host: '127.0.0.1',
      port,
      path: `/${secret}`,
      verifyClient: ({ req }: { req: IncomingMessage }) => isForOwnListener(req),
      perMessageDeflate: false,
    });
    server.once('listening', () => resolve(server));
    server.once('error', ({ message }) =>
      reject(shellError('unavailable', `Page automation cannot be reached: ${message}`)),
    );
  });
}
