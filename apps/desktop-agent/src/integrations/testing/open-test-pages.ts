import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';

import { openTestTabs } from '../../browser/testing/open-test-tabs.ts';

/** HTML or other text, a status, or an address to go on to. */
type Answer = string | Buffer | number | URL;

/** Answers every HTTPS address of a browser that has the `switches`, through a proxy on the loopback interface. */
export async function serveTestWeb() {
  const selfSigned = 'req -x509 -newkey rsa:2048 -nodes -subj /CN=test -keyout - -out -';
  const pem = execFileSync('openssl', selfSigned.split(' '), { stdio: 'pipe' });
  const answers = new Map<string, (body: string) => Answer>();
  const site = createSecureServer({ key: pem, cert: pem }, async (request, response) => {
    const address = `https://${request.headers.host}${request.url}`;
    const [, answer] = [...answers].findLast(([start]) => address.startsWith(start)) ?? [];
    const given = answer?.(await text(request)) ?? 404;
    if (given instanceof URL) return response.writeHead(302, { location: given.href }).end();
    if (typeof given === 'number') return response.writeHead(given).end();
    const type = String(given).startsWith('<') ? 'text/html' : 'text/plain';
    response.writeHead(200, { 'content-type': `${type}; charset=utf-8` }).end(given);
  });
  const proxy = createServer().on('connect', (_request, socket) => {
    socket.on('error', () => {}).write('HTTP/1.1 200 OK\r\n\r\n');
    site.emit('connection', socket);
  });
  await once(proxy.listen(0, '127.0.0.1'), 'listening');
  const { port } = proxy.address() as AddressInfo;

  return {
    switches: { 'proxy-server': `https=127.0.0.1:${port}`, 'ignore-certificate-errors': '' },
    /** For every address that begins so. A later answer stands before an earlier one. */
    answer(start: string, answer: Answer | ((body: string) => Answer)): void {
      answers.delete(start);
      answers.set(start, typeof answer === 'function' ? answer : () => answer);
    },
    close: () => void proxy.close(),
  };
}

/** Real tabs on such a web. */
export async function openTestPages() {
  const web = await serveTestWeb();
  const tabs = await openTestTabs(web.switches);

  return {
    browserRuntime: tabs.browserRuntime,
    answer: web.answer,
    async visit(url: string) {
      const page = await tabs.browserRuntime.context.newPage();
      await page.goto(url);
      return page;
    },
    async close() {
      await tabs.close();
      web.close();
    },
  };
}
