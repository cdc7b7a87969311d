import { setImmediate as turn } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createConnection } from '../engine/connection.ts';
import type { PageView } from '../types/index.ts';
import { type ClientParts, createClient } from './client.ts';

/** An engine that refuses one method, as it does for a page that has just gone. */
function connectToEngine(refused: string) {
  const asked: string[] = [];
  let tell = (_: string) => {};
  const connection = createConnection({
    send(message) {
      const { id, method } = JSON.parse(message);
      asked.push(method);
      const reply =
        method === refused
          ? { error: { code: -32602, message: 'No session with given id' } }
          : { result: { sessionId: `session-${id}`, targetInfo: {} } };
      queueMicrotask(() => tell(JSON.stringify({ id, ...reply })));
    },
    onMessage: (listener) => (tell = listener),
    onClose: () => {},
  });
  return { connection, asked };
}

test.each(['Target.attachToTarget', 'Target.detachFromTarget'])(
  'a page that closes during %s leaves no failure behind that would end the process',
  async (refused) => {
    const unhandled = vi.fn();
    process.on('unhandledRejection', unhandled);
    onTestFinished(() => void process.off('unhandledRejection', unhandled));
    const { connection, asked } = connectToEngine(refused);
    const state = { closed: false };
    const view = { targetId: 'page', state } as PageView;
    const client = createClient({
      engine: { connection },
      views: { all: [] },
      options: { offers: () => true },
      send: () => {},
    } as unknown as ClientParts);
    await client.ready;
    client.receive(JSON.stringify({ id: 1, method: 'Target.setAutoAttach', params: { autoAttach: true } }));
    await turn();

    client.look(view);
    await turn();
    state.closed = true;
    client.look(view);
    await turn();

    expect(asked).toContain(refused);
    expect(unhandled).not.toHaveBeenCalled();
  },
);
