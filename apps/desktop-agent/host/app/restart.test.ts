import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';

test.each([
  ['the version that was put in its place', 'new', '/new/key'],
  ['itself when that could not be done', 'broken', '/old'],
])('an application that restarts starts %s', async (_what, answer, successor) => {
  const started: string[] = [];
  const both = Promise.withResolvers<void>();
  const server = createServer((request, response) => {
    started.push(request.url ?? '');
    response.end(started.length === 1 ? answer : '');
    if (started.length === 2) both.resolve();
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const script = fileURLToPath(new URL('./fixtures/restarting-application.ts', import.meta.url));
  spawn(process.execPath, [script], {
    env: { ...process.env, TEST_SERVER: `http://127.0.0.1:${port}` },
    stdio: 'ignore',
  });
  await both.promise;
  expect(started).toEqual(['/old', successor]);
  server.close();
});
