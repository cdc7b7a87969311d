/*
 * Starts the application once and speaks to its local servers over plain sockets. The ports and
 * paths come from the command lines and environments of its child processes, read from /proc,
 * which is why the test runs on Linux alone. Each server must answer a proper request, also after
 * malformed ones, and refuse the same request with a foreign header.
 */
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { connect } from 'node:net';
import { join } from 'node:path';
import { expect, test } from '../fixture/test.ts';

test.skipIf(process.platform !== 'linux')(
  'its servers refuse strangers and outlive nonsense, and no child has the key of the model',
  async ({ launch, userDataFolder }) => {
    // Has to lie there before the launch, since the start is what should clear it away. The folder
    // is read again near the end.
    const leftOver = 'credentials.secure.json.12.1700000000000.k3.tmp';
    await writeFile(join(userDataFolder, leftOver), '');
    const application = launch({ ORVAN_AI_BROKER_URL: '', ORVAN_MODEL_KEY: 'key-of-the-model' });
    const window = await application.firstWindow();

    const children = await childrenOf(application.processGroup);
    expect(children).not.toContain('key-of-the-model');
    const told = (pattern: RegExp) => pattern.exec(children)?.[1] ?? '';
    // A NUL byte ends each entry in both kinds of file, so the match stops there. Asking for
    // "http" passes over an entry that still has the empty value given at launch.
    const hosted = new URL(told(/ORVAN_AI_BROKER_URL=(http[^\0]+)/));
    const relay = new URL(told(/ORVAN_CDP_URL=([^\0]+)/));
    const upgrade = {
      Connection: 'Upgrade',
      Upgrade: 'websocket',
      'Sec-WebSocket-Version': '13',
      'Sec-WebSocket-Key': Buffer.alloc(16).toString('base64'),
    };
    const offer = '/public/v1/default-browser-offer';
    for (const [port, path, headers] of [
      [told(/shell\.localhost:80 127\.0\.0\.1:(\d+)/), '/', {}],
      [new URL(window.url).port, '/', {}],
      [told(/ORVAN_PORT=(\d+)/), '/api/startup-status', {}],
      [hosted.port, `${hosted.pathname}${offer}`, {}],
      [relay.port, relay.pathname, upgrade],
    ] as const) {
      // The answers to these are not compared. What counts is that the proper request right after
      // them still gets 200, or 101 for the upgrade.
      for (const nonsense of ['//', '/%', 'http://[']) await statusOf(port, nonsense, headers);
      expect([path, await statusOf(port, path, headers)]).toEqual([path, expect.toBeOneOf([101, 200])]);
      // Each header is tried alone on top of a request that was just accepted, so the refusal can
      // only come from that header.
      for (const stranger of [
        { Host: `rebound.test:${port}` },
        { Origin: 'https://site.test' },
        { Origin: 'null' },
        { 'Sec-Fetch-Site': 'cross-site', 'Sec-Fetch-Mode': 'no-cors' },
      ])
        expect([path, await statusOf(port, path, { ...headers, ...stranger })]).toEqual([
          path,
          expect.toBeOneOf([401, 403]),
        ]);
    }
    // The same path was answered with 200 behind the path prefix of the broker's address; without
    // the prefix it is refused.
    expect(await statusOf(hosted.port, offer, {})).toBe(403);

    expect(await readdir(userDataFolder)).not.toContain(leftOver);
    expect(application.output).toContain('protected by file permissions only');
    expect(application.output.includes('without the browser’s sandbox')).toBe(process.getuid?.() === 0);
  },
);

/** The command lines and environments of all that a process has started itself. */
async function childrenOf(pid: number | undefined): Promise<string> {
  const children = (await readFile(`/proc/${pid}/task/${pid}/children`, 'utf8')).trim().split(' ');
  const files = children.flatMap((child) => [`/proc/${child}/cmdline`, `/proc/${child}/environ`]);
  // One that only looked something up may have ended since.
  return (await Promise.all(files.map((file) => readFile(file, 'utf8').catch(() => '')))).join('\0');
}

/** Speaks HTTP by hand: a client would tidy the request up first. */
async function statusOf(port: string, path: string, headers: object): Promise<number> {
  const lines = Object.entries({ Host: `127.0.0.1:${port}`, ...headers }).map((header) => header.join(': '));
  const socket = connect(Number(port), '127.0.0.1');
  // The two empty strings make the join end in a blank line, which closes the head of the request.
  socket.write([`GET ${path} HTTP/1.1`, ...lines, '', ''].join('\r\n'));
  // The status is the second word of "HTTP/1.1 200 OK". Returning from the loop also destroys the
  // socket, which matters for an upgraded connection that would stay open. A connection closed
  // without a byte gives 0.
  for await (const chunk of socket) return Number(String(chunk).split(' ')[1]);
  return 0;
}
