import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { createServer, type ServerResponse } from 'node:http';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';

export interface FixtureServer {
  /** The page that every launch must still have open. */
  readonly pageUrl: string;
  /** Where an application finds the candidate as an update. */
  readonly feedUrl: string;
  close(): Promise<void>;
}

const PAGE = `<!doctype html>
<title>Continuity fixture</title>
<label for="draft">Draft</label> <input id="draft">
<p>Synthetic local upgrade fixture</p>
`;

/**
 * A web page to keep open, and a feed with the candidate.
 *
 * @param feed The folder of the release's outputs, and which of the names in it belong to the feed.
 */
export async function startFixtureServer(feed: {
  readonly folder: string;
  readonly names: RegExp;
}): Promise<FixtureServer> {
  const server = createServer(({ url = '/' }, response) => {
    const { pathname } = new URL(url, 'http://127.0.0.1');
    if (!pathname.startsWith('/candidate/'))
      return void response.writeHead(200, { 'content-type': 'text/html' }).end(PAGE);
    // Only the last part counts, so no path leads out of the folder.
    const name = pathname.slice(pathname.lastIndexOf('/') + 1);
    sendFile(response, feed.names.test(name) ? join(feed.folder, name) : undefined).catch(() =>
      response.destroy(),
    );
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  const address = server.address();
  const origin = `http://127.0.0.1:${typeof address === 'object' && address ? address.port : ''}`;

  return Object.freeze({
    pageUrl: `${origin}/retained`,
    feedUrl: `${origin}/candidate/`,
    close: () =>
      new Promise<void>((closed) => {
        server.close(() => closed());
        server.closeAllConnections();
      }),
  });
}

async function sendFile(response: ServerResponse, path: string | undefined): Promise<void> {
  const found = path ? await stat(path).catch(() => undefined) : undefined;
  if (!path || !found?.isFile()) return void response.writeHead(404).end();
  response.writeHead(200, { 'content-length': found.size, 'cache-control': 'no-store' });
  await pipeline(createReadStream(path), response);
}
