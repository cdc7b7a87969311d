/*
 * Runs the page server on a temporary folder and checks the status, headers and body of its
 * answers. All tests share one server and one failure callback, which is never reset, so a failure
 * reported by an earlier request also fails the later checks. Requests go out as raw text over a
 * socket, and `ask` takes the answer apart again.
 */
import { once } from 'node:events';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import type { Server } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { createPageServer } from './page-server.ts';

let folder: string;
let server: Server;
const reportFailure = vi.fn();

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'pages-'));
  await mkdir(join(folder, 'pages/guide'), { recursive: true });
  await mkdir(join(folder, 'pages/empty'));
  // It lies beside `pages` and really exists, so a 404 for it shows that the path was refused.
  await writeFile(join(folder, 'secret.txt'), 'outside');
  await writeFile(join(folder, 'pages/index.html'), '<p>main</p>');
  await writeFile(join(folder, 'pages/guide/index.html'), 'guide');
  // The space needs decoding from `%20`, and the upper-case ending still has to find its content
  // type.
  await writeFile(join(folder, 'pages/a b.WEBP'), Buffer.from([0, 255]));
  await writeFile(join(folder, 'pages/data.bin'), 'x');
  // Nothing that is asked here is a failure of the server.
  server = createPageServer(join(folder, 'pages'), reportFailure);
  // Port 0 lets the system choose a free one, which `ask` can read only once the server listens.
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
});

afterAll(async () => {
  server.close();
  await rm(folder, { recursive: true });
});

/** Speaks HTTP by hand: a client would tidy the path up first. */
async function ask(requestLine: string) {
  const { port } = server.address() as AddressInfo;
  const socket = connect(port, '127.0.0.1');
  // With HTTP/1.0 the server closes the connection after its answer, and that ends the reading
  // loop below.
  socket.write(`${requestLine} HTTP/1.0\r\nHost: 127.0.0.1:${port}\r\n\r\n`);
  const chunks: Buffer[] = [];
  for await (const chunk of socket) chunks.push(chunk);
  // Latin-1 turns each byte into one character, so a body that isn't valid UTF-8 can be split as
  // well.
  const [head = '', body = ''] = Buffer.concat(chunks).toString('latin1').split('\r\n\r\n');
  const [statusLine = '', ...lines] = head.split('\r\n');
  const headers = Object.fromEntries(
    lines.map((line) => [line.slice(0, line.indexOf(':')), line.slice(line.indexOf(':') + 2)]),
  );
  return { status: Number(statusLine.split(' ')[1]), headers, body };
}

test('the main page comes with the exact policy, unsniffed and uncached', async () => {
  const { status, headers, body } = await ask('GET /?v=dev-local');
  expect([status, body]).toEqual([200, '<p>main</p>']);
  expect(headers).toMatchObject({
    'content-type': 'text/html; charset=utf-8',
    'cache-control': 'no-cache, no-store, must-revalidate',
    'x-content-type-options': 'nosniff',
    'content-security-policy':
      "default-src 'self'; script-src 'self'; style-src 'self' 'unsafe-inline'; img-src 'self' data: https:; " +
      "connect-src 'self'; frame-src https: http:; object-src 'none'; base-uri 'none'; frame-ancestors 'none'",
  });
});

test('a HEAD request gets the headers alone', async () => {
  const { status, headers, body } = await ask('HEAD /index.html');
  // The length is still that of the whole file: `<p>main</p>` has 11 bytes.
  expect([status, body, headers['content-length']]).toEqual([200, '', '11']);
  expect(headers['content-security-policy']).toBeTruthy();
});

// An encoded slash survives URL parsing and becomes a separator only when decoded, so
// `/..%2fsecret.txt` tests the folder check itself. `//` doesn't parse as an address, and `/%`
// fails to decode.
test.each([
  ['/a%20b.WEBP', 200, 'image/webp'],
  ['/data.bin', 200, 'application/octet-stream'],
  ['/guide', 200, 'text/html; charset=utf-8'],
  ['/empty', 404, 'text/plain; charset=utf-8'],
  ['/missing.js', 404, 'text/plain; charset=utf-8'],
  ['/../secret.txt', 404, 'text/plain; charset=utf-8'],
  ['/..%2fsecret.txt', 404, 'text/plain; charset=utf-8'],
  ['/guide%2f..%2f..%2fsecret.txt', 404, 'text/plain; charset=utf-8'],
  ['//', 404, 'text/plain; charset=utf-8'],
  ['/%', 500, 'text/plain; charset=utf-8'],
])('GET %s answers %d as %s', async (path, status, type) => {
  const answer = await ask(`GET ${path}`);
  expect([answer.status, answer.headers['content-type']]).toEqual([status, type]);
  expect(reportFailure).not.toHaveBeenCalled();
});

test('only reads', async () => {
  const { status, body, headers } = await ask('POST /');
  expect([status, body]).toEqual([405, 'Method not allowed']);
  expect(headers).not.toHaveProperty('content-security-policy');
});
