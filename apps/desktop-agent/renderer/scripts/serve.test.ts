/*
 * Starts `serve.ts` as a child, waits for its first output, then cuts the channel: it must exit
 * with code 0, not by a signal.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';

test('the page server ends with the host that started it', async () => {
  const server = fork(fileURLToPath(new URL('./serve.ts', import.meta.url)), {
    env: { ...process.env, ORVAN_FRONTEND_PORT: '0' },
    silent: true,
  });
  const exit = once(server, 'exit');
  await once(server.stdout!, 'data');
  server.disconnect();
  expect(await exit).toEqual([0, null]);
});
