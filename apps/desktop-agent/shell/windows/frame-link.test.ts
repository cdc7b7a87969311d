import { expect, test } from 'vitest';
import { createConnection } from '../engine/connection.ts';
import { linkFramePage } from './frame-link.ts';

test('nobody waits for the document of a window that is gone', async () => {
  let tell = (_: string) => {};
  let close = () => {};
  const connection = createConnection({
    onMessage: (listener) => (tell = listener),
    onClose: (listener) => (close = listener),
    send(text) {
      const { id } = JSON.parse(text);
      queueMicrotask(() => tell(JSON.stringify({ id, result: { sessionId: 'window', result: {} } })));
    },
  });
  const linked = linkFramePage(connection, 'target');
  await new Promise(setImmediate);
  close();
  await expect(linked).rejects.toMatchObject({ code: 'gone' });
});
