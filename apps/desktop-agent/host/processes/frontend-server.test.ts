import { once } from 'node:events';
import { createServer } from 'node:http';
import { fileURLToPath } from 'node:url';
import { test as base, beforeAll, expect, vi } from 'vitest';

import { createFrontendServer } from './frontend-server.ts';

beforeAll(() => {
  for (const method of ['debug', 'log', 'warn', 'error'] as const)
    vi.spyOn(console, method).mockReturnValue();
});

/** A page server that has yet to be started; gone after the test. */
const test = base.extend('createFrontend', async ({ task: _ }, { onCleanup }) => {
  let quitting = false;
  const stops: (() => unknown)[] = [];
  onCleanup(async () => {
    quitting = true;
    await Promise.all(stops.map((stop) => stop()));
  });
  return (script = 'stub-frontend.ts') => {
    const frontend = createFrontendServer({
      entry: fileURLToPath(new URL(`./fixtures/${script}`, import.meta.url)),
      folder: import.meta.dirname,
      quitting: () => quitting,
      startTimeoutMs: 60_000,
    });
    stops.push(frontend.stopFrontendServer);
    return frontend;
  };
});

const processAt = async (url: string) => (await fetch(url, { headers: { connection: 'close' } })).text();

test.concurrent('one server serves everybody who asks for it', async ({ createFrontend }) => {
  const frontend = createFrontend();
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

test.concurrent('a server that ends is replaced at the same address, which counts for nothing meanwhile', async ({
  createFrontend,
}) => {
  const frontend = createFrontend();
  const url = await frontend.startBundledFrontendServer();
  const first = await processAt(url);
  const hasMoved = new Promise((resolve) => frontend.onReturn(resolve));
  await expect(processAt(`${url}/end`)).rejects.toThrow();
  await vi.waitFor(() => expect(frontend.bundledFrontendUrl).toBeUndefined(), { interval: 5 });
  await frontend.absence;
  expect(await hasMoved).toBe(false);
  expect(frontend.bundledFrontendUrl).toBe(url);
  expect(frontend.absence).toBeUndefined();
  expect(await processAt(url)).not.toBe(first);
});

test.concurrent('when another program took the address, the pages move', async ({
  createFrontend,
  onTestFinished,
}) => {
  const frontend = createFrontend();
  const squatter = createServer((_, response) => response.end('trust me'));
  onTestFinished(() => void squatter.close());
  let url: string;
  let hasMoved: Promise<boolean>;
  // On a busy machine the replaced server can be back first: then once more.
  do {
    url = await frontend.startBundledFrontendServer();
    hasMoved = new Promise((resolve) => frontend.onReturn(resolve));
    await expect(processAt(`${url}/crash`)).rejects.toThrow();
    squatter.listen(Number(new URL(url).port), '127.0.0.1');
    await once(squatter, 'listening').catch(() => undefined);
  } while (!squatter.listening);

  expect(await hasMoved).toBe(true);
  expect(frontend.bundledFrontendUrl).not.toBe(url);
  expect(await processAt(frontend.bundledFrontendUrl!)).toMatch(/^\d+$/);
});

test.concurrent('a server that never comes up fails the start with its address', async ({
  createFrontend,
}) => {
  await expect(createFrontend('missing.ts').startBundledFrontendServer()).rejects.toThrow(
    /^Orvanta could not start its bundled frontend at http:\/\/127\.0\.0\.1:\d+\.$/,
  );
});
