import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';

export interface TestSite extends AsyncDisposable {
  readonly origin: string;
  /** The same server under another host name: another site for the engine. */
  readonly otherOrigin: string;
  readonly requests: readonly IncomingMessage[];
}

export type TestPage = string | ((request: IncomingMessage, response: ServerResponse) => void);

/** A local web server with pages by path; anything else is a plain page that tells its path. */
export async function startTestSite(pages: Record<string, TestPage> = {}): Promise<TestSite> {
  const requests: IncomingMessage[] = [];
  const server = createServer((request, response) => {
    requests.push(request);
    const { pathname } = new URL(request.url ?? '/', 'http://site');
    const page = pages[pathname] ?? `<!doctype html><title>${pathname}</title><p>This is ${pathname}`;
    if (typeof page === 'function') return page(request, response);
    response.setHeader('content-type', 'text/html; charset=utf-8');
    response.end(page);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as { port: number };

  return Object.freeze({
    origin: `http://127.0.0.1:${port}`,
    otherOrigin: `http://localhost:${port}`,
    requests,
    async [Symbol.asyncDispose]() {
      server.closeAllConnections();
      await new Promise<void>((resolve) => server.close(() => resolve()));
    },
  });
}
