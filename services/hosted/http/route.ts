import type { IncomingHttpHeaders } from 'node:http';

import type { HostedReplies } from '#shared/contracts/hosted-replies.ts';

export interface ServiceRequest {
  readonly method: string;
  /** What `path` was appended to: for links to the service. */
  readonly serviceUrl: string;
  readonly path: string;
  readonly query: URLSearchParams;
  readonly headers: IncomingHttpHeaders;
  /** The JSON value that was sent, the bytes of anything else, undefined for nothing. */
  readonly body: unknown;
  /** Aborts when the caller hangs up. */
  readonly signal: AbortSignal;
}

/** `Fields` are the members of an accepted reply beside `ok`. */
export interface Reply<Fields = unknown> {
  readonly status: number;
  readonly headers?: Readonly<Record<string, string>>;
  /** Sent as JSON. */
  readonly body?: unknown;
  /** Sent piece by piece in place of a body. When it fails, the connection breaks. */
  readonly stream?: AsyncIterable<string | Uint8Array>;
  /** Never set: it holds a route to its reply in `HostedReplies`. */
  readonly fields?: Fields;
}

export type Answer<Fields = unknown> = (request: ServiceRequest) => Reply<Fields> | Promise<Reply<Fields>>;

/** Answers by method and path. A last segment `*` stands for any name. */
export type Routes = Readonly<Record<`${'GET' | 'POST' | 'DELETE'} /${string}`, Answer>> & {
  readonly [Route in keyof HostedReplies]?: Answer<HostedReplies[Route]>;
};

export function findAnswer(routes: Routes, method: string, path: string): Answer | undefined {
  const table: Readonly<Record<string, Answer>> = routes;
  const named = `${method} ${path}`;
  const wild = named.replace(/[^/]+$/, '*');
  return [named, wild].filter((key) => Object.hasOwn(table, key)).map((key) => table[key])[0];
}
