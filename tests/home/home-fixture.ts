import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Page } from 'playwright-core';
import { onTestFinished, vi } from 'vitest';

/** Sites on this machine, one for each name: its pages have their path as their title. */
export async function serveSites(): Promise<(name: string, path?: string) => string> {
  const server = createServer((request, response) => {
    response.setHeader('content-type', 'text/html');
    response.end(`<title>${request.url}</title><h1>${request.headers.host}</h1>`);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close().closeAllConnections());
  const { port } = server.address() as AddressInfo;
  return (name, path = '/') => `http://${name}.localhost:${port}${path}`;
}

/** Asks a route of the runtime as the page does. */
export async function askRuntime<Answer>(
  page: Page,
  method: string,
  path: string,
  body?: object,
): Promise<Answer> {
  // A page that has just opened may still be loading its scripts.
  await vi.waitUntil(() => page.evaluate(`'OrvanApi' in window`), 60_000);
  return page.evaluate(`OrvanApi.json(${JSON.stringify(path)}, ${JSON.stringify({ method, body })})`);
}
