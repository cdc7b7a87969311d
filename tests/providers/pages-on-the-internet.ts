import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { writeFile } from 'node:fs/promises';
import { createServer, request as forward } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';

import { findBrowser } from '#shell/find-browser.mjs';
import type { TestInternet } from '../../apps/desktop-agent/src/providers/testing/test-internet.ts';

const CONSENT = '<title>Consent</title><a href="?allow">Allow</a> <a href="?deny">Deny</a>';

/**
 * The settings with which the application's tabs reach the test's internet too. A sign-in there waits until "Allow" or
 * "Deny" is pressed.
 */
export async function withPagesOn(internet: TestInternet, folder: string): Promise<Record<string, string>> {
  const selfSigned = 'req -x509 -newkey rsa:2048 -nodes -subj /CN=test -keyout - -out -';
  const pem = execFileSync('openssl', selfSigned.split(' '), { stdio: 'pipe' });
  const sites = createSecureServer({ key: pem, cert: pem }, (request, response) => {
    const { url: path = '', method, headers } = request;
    if (/^\/interaction\/[^?]+$/.test(path))
      return response.setHeader('content-type', 'text/html').end(CONSENT);
    const target = { host: '127.0.0.1', port: internet.env.TEST_INTERNET_PORT, path, method, headers };
    const passed = forward(target, (reply) =>
      reply.pipe(response.writeHead(reply.statusCode ?? 502, reply.headers)),
    );
    request.pipe(passed).on('error', () => response.destroy());
  });
  const proxy = createServer().on('connect', (_request, socket) => {
    socket.on('error', () => {}).write('HTTP/1.1 200 OK\r\n\r\n');
    sites.emit('connection', socket);
  });
  await once(proxy.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void proxy.close());

  const { port } = proxy.address() as AddressInfo;
  const engine = join(folder, 'engine.sh');
  const switches = `--proxy-server=https=127.0.0.1:${port} --ignore-certificate-errors`;
  await writeFile(engine, `#!/bin/sh\nexec "${findBrowser()}" ${switches} "$@"\n`, { mode: 0o755 });
  return { ...internet.env, ORVAN_BROWSER: engine };
}
