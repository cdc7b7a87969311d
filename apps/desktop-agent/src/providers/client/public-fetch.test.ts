import { once } from 'node:events';
import { gzipSync } from 'node:zlib';
import { expect, test } from 'vitest';

import { publicMcpFetch } from '#common/network/public-fetch.ts';
import { PRIVATE_HOST } from '../testing/divert-tls.ts';
import { openTestInternet } from '../testing/test-internet.ts';

const LIMIT = 4 * 1024 * 1024;

test('only public HTTPS is asked, and a redirect is handed back', async () => {
  const internet = await openTestInternet();
  for (const url of [
    'http://example.com/',
    'https://93.184.216.34/',
    'https://localhost/',
    'https://a@example.com/',
    'https://example.com:8443/',
  ]) {
    await expect(publicMcpFetch(url)).rejects.toThrow('MCP requires a public HTTPS endpoint.');
  }
  await expect(publicMcpFetch(`https://${PRIVATE_HOST}/`)).rejects.toThrow(
    'Non-public discovery destination',
  );
  expect(internet.privateConnections).toBe(0);
  // The ordinary fetch gets through, so the count above can tell.
  await fetch(`https://${PRIVATE_HOST}/`).catch(() => {});
  expect(internet.privateConnections).toBe(1);

  internet.serve('example.com', (_request, response) =>
    response.writeHead(302, { location: '/next', 'set-cookie': ['a=1', 'b=2'] }).end(),
  );
  const { status, headers } = await publicMcpFetch('https://example.com:443/');
  expect([status, headers.getSetCookie(), internet.requests.length]).toEqual([302, ['a=1', 'b=2'], 1]);
});

test.each([
  ['http://example.com/mcp/?a=1', 'https://example.com/mcp/?a=1'],
  ['http://example.com.evil.org/', 'http://example.com.evil.org/'],
])('a redirect to %s leads to %s', async (location, leadsTo) => {
  const internet = await openTestInternet();
  internet.serve('example.com', (_request, response) => response.writeHead(307, { location }).end());
  expect((await publicMcpFetch('https://example.com/mcp')).headers.get('location')).toBe(leadsTo);
});

test.each([
  ['a body at the limit', 'application/json', 'x'.repeat(LIMIT), true],
  ['a body above it', 'application/json', 'x'.repeat(LIMIT + 1), false],
  [
    'many events',
    'text/event-stream',
    ['\n\n', '\r\n\r\n', '\r\r', ''].map((end) => 'x'.repeat(LIMIT - 9) + end).join(''),
    true,
  ],
  ['one event of many lines', 'text/event-stream', `${'x'.repeat(LIMIT / 2)}\r\n`.repeat(3), false],
])('the size limit: %s', async (_name, type, body, passes) => {
  const internet = await openTestInternet();
  internet.serve('example.com', (_request, response) =>
    response.writeHead(200, { 'content-type': type }).end(body),
  );
  const read = (await publicMcpFetch('https://example.com/')).text().then(({ length }) => length, String);
  expect(await read).toBe(passes ? body.length : 'Error: MCP response is too large.');
});

test('a reply that is compressed unasked is read, and held to the same size', async () => {
  const internet = await openTestInternet();
  const read = async (text: string) => {
    internet.serve('example.com', (_request, response) =>
      response.writeHead(200, { 'content-encoding': 'gzip' }).end(gzipSync(text)),
    );
    return (await publicMcpFetch('https://example.com/')).text();
  };
  expect(await read('Grüße')).toBe('Grüße');
  await expect(read('x'.repeat(LIMIT + 1))).rejects.toThrow('MCP response is too large.');
});

test('giving a reply up closes its connection', async () => {
  const internet = await openTestInternet();
  let closed: Promise<unknown> | undefined;
  internet.serve('example.com', (_request, response) => {
    closed = once(response, 'close');
    response.writeHead(200, { 'content-type': 'text/event-stream' }).write(':\n\n');
  });
  await (await publicMcpFetch('https://example.com/')).body?.cancel();
  await expect(closed).resolves.toEqual([]);
});
