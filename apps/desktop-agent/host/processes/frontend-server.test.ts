import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import { fileURLToPath } from 'node:url';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { createFrontendServer, type FrontendServer } from './frontend-server.ts';

// Starting processes takes its time on a busy machine.
vi.setConfig({ testTimeout: 20_000 });

let frontend: FrontendServer;
let quitting: boolean;
let squatter: Server | undefined;

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
  quitting = false;
  frontend = createFrontendServer({
    entry: fileURLToPath(new URL('./fixtures/stub-frontend.ts', import.meta.url)),
    folder: import.meta.dirname,
    quitting: () => quitting,
  });
});

afterEach(async () => {
  quitting = true;
  squatter?.close();
  await frontend.stopFrontendServer();
});

const processAt = async (url: string) => (await fetch(url, { headers: { connection: 'close' } })).text();

test('one server serves everybody who asks for it', async () => {
  const [url, again] = await Promise.all([
    frontend.startBundledFrontendServer(),
    frontend.startBundledFrontendServer(),
  ]);
  expect(again).toBe(url);
  expect(await frontend.startBundledFrontendServer()).toBe(url);
  expect(frontend.bundledFrontendUrl).toBe(url);
  await frontend.stopFrontendServer();
  expect(frontend.bundledFrontendUrl).toBeUndefined();
  await expect(fetch(url)).rejects.toThrow();
});

test('a server that dies is replaced at the same address, which counts for nothing meanwhile', async () => {
  const url = await frontend.startBundledFrontendServer();
  const first = await processAt(url);
  await expect(processAt(`${url}/crash`)).rejects.toThrow();
  await vi.waitFor(() => expect(frontend.bundledFrontendUrl).toBeUndefined(), { interval: 5 });
  expect(await frontend.startBundledFrontendServer()).toBe(url);
  expect(await processAt(url)).not.toBe(first);
});

test('when another program took the address, the pages move', async () => {
  const moved = new Promise<void>((resolve) => frontend.onMove(resolve));
  const url = await frontend.startBundledFrontendServer();
  squatter = createServer((_, response) => response.end('trust me'));
  await expect(processAt(`${url}/crash`)).rejects.toThrow();
  squatter.listen(Number(new URL(url).port), '127.0.0.1');
  await once(squatter, 'listening');

  await moved;
  expect(frontend.bundledFrontendUrl).not.toBe(url);
  expect(await processAt(frontend.bundledFrontendUrl!)).toMatch(/^\d+$/);
});

test('a server that never comes up fails the start with its address', async () => {
  frontend = createFrontendServer({
    entry: fileURLToPath(new URL('./fixtures/missing.ts', import.meta.url)),
    folder: import.meta.dirname,
    quitting: () => quitting,
  });
  await expect(frontend.startBundledFrontendServer()).rejects.toThrow(
    /^Orvanta could not start its bundled frontend at http:\/\/127\.0\.0\.1:\d+\.$/,
  );
});
