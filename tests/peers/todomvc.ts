import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname, join } from 'node:path';

import { findPeer, npmPeer } from './peer.ts';

/** One to-do list, written in many frameworks: real pages with much script. Undefined where it cannot be had. */
export const todomvc = await findPeer(npmPeer('todomvc', '0.1.1'));

export interface TodoSite extends AsyncDisposable {
  url(framework: 'vanillajs' | 'react' | 'vue' | 'backbone' | 'angularjs' | 'emberjs'): string;
}

const TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript',
  '.css': 'text/css',
};

/** Keeps the pages from asking anything beyond this server. */
const OWN_FILES_ONLY = "default-src 'self' 'unsafe-inline' 'unsafe-eval' data:";

/** Serves the lists on the loopback interface. `rewrite` changes their markup, scripts and styles. */
export async function serveTodomvc(rewrite = (file: string) => file): Promise<TodoSite> {
  if (!todomvc) throw new Error('The to-do lists are not installed.');
  const examples = join(todomvc, 'node_modules/todomvc/examples');
  const server = createServer(async (request, response) => {
    const { pathname } = new URL(request.url ?? '/', 'http://127.0.0.1');
    const body = await readFile(join(examples, pathname)).catch(() => undefined);
    response.writeHead(body ? 200 : 404, {
      'content-type': TYPES[extname(pathname)] ?? 'application/octet-stream',
      'content-security-policy': OWN_FILES_ONLY,
    });
    response.end(body && extname(pathname) in TYPES ? rewrite(body.toString()) : body);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  return {
    url: (framework) => `http://127.0.0.1:${port}/${framework}/index.html`,
    async [Symbol.asyncDispose]() {
      server.close().closeAllConnections();
      await once(server, 'close');
    },
  };
}
