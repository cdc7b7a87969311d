import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';

/** A web site of the driver's own, whose pages a build must open, and keep open. */
export interface ContinuitySite {
  /** Opened in the first launch, and expected in every later one. */
  readonly persistedUrl: string;
  /** Given on the command line of a launch. */
  readonly coldLaunchUrl: string;
  /** Given to an application that runs already. */
  readonly warmLinkUrl: string;
  /** Given on the command line after the last window was closed. */
  readonly reopenedLinkUrl: string;
  owns(url: string): boolean;
  /** Whether a page was really loaded. */
  wasRequested(url: string): boolean;
  close(): Promise<void>;
}

const PAGE = `<!doctype html>
<html lang="en">
<title>Release continuity fixture</title>
<h1>Orvanta release session check</h1>
`;

export async function startContinuitySite(): Promise<ContinuitySite> {
  const requestedPaths = new Set<string>();
  const server = createServer((request, response) => {
    requestedPaths.add(request.url ?? '');
    response.writeHead(200, { 'content-type': 'text/html' }).end(PAGE);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  return Object.freeze({
    persistedUrl: `${origin}/persisted`,
    coldLaunchUrl: `${origin}/cold-launch`,
    warmLinkUrl: `${origin}/warm-link`,
    reopenedLinkUrl: `${origin}/reopened-link`,
    owns: (url: string) => url.startsWith(`${origin}/`),
    wasRequested: (url: string) => requestedPaths.has(url.slice(origin.length)),
    async close() {
      server.closeAllConnections();
      await new Promise((closed) => server.close(closed));
    },
  });
}
