import { execFileSync } from 'node:child_process';
import { createServer, type IncomingMessage, type RequestListener, type ServerResponse } from 'node:http';
import { createServer as createSecureServer } from 'node:https';

export interface TestSite extends AsyncDisposable {
  readonly origin: string;
  /** The same server under another host name: another site for the engine. */
  readonly otherOrigin: string;
  readonly requests: readonly IncomingMessage[];
}

export type TestPage = string | ((request: IncomingMessage, response: ServerResponse) => void);

/**
 * A local web server with pages by path; anything else is a plain page that tells its path. The engine takes a secure
 * one only with the switch `ignore-certificate-errors`.
 */
export async function startTestSite(
  pages: Record<string, TestPage> = {},
  { secure = false } = {},
): Promise<TestSite> {
  const requests: IncomingMessage[] = [];
  const answer: RequestListener = (request, response) => {
    requests.push(request);
    const { pathname } = new URL(request.url ?? '/', 'http://site');
    const page = pages[pathname] ?? `<!doctype html><title>${pathname}</title><p>This is ${pathname}`;
    if (typeof page === 'function') return page(request, response);
    response.setHeader('content-type', 'text/html; charset=utf-8');
    response.end(page);
  };
  const server = secure ? createSecureServer(selfSigned(), answer) : createServer(answer);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as { port: number };

  const scheme = secure ? 'https' : 'http';
  return Object.freeze({
    origin: `${scheme}://127.0.0.1:${port}`,
    otherOrigin: `${scheme}://localhost:${port}`,
    requests,
    async [Symbol.asyncDispose]() {
      server.closeAllConnections();
      await new Promise<void>((resolve) => server.close(() => resolve()));
    },
  });
}

/** What a server needs to speak HTTPS to whoever asks for no proof. */
export function selfSigned() {
  const args = 'req -x509 -newkey rsa:2048 -nodes -subj /CN=test -keyout - -out -'.split(' ');
  const pem = execFileSync('openssl', args, { stdio: 'pipe' });
  return { key: pem, cert: pem };
}
