import type { RuntimeServices } from './services.ts';

/** One API call as every route sees it, whichever transport carried it. */
export interface RouteRequest<Body = unknown, Progress = unknown, Query = string> {
  /** The HTTP verb in capitals. */
  readonly method: string;
  /** Path and query string exactly as sent. */
  readonly url: string;
  /** Names in lower case. */
  readonly headers: Readonly<Record<string, string>>;
  /** A JSON value that may hold bytes, or bytes alone. Read it through the body readers, which know the limits. */
  readonly body?: unknown;
  /** Never set: it carries the body that the route's contract names to `readJsonRequest`. */
  readonly declaredBody?: Body;
  /** Never set either: it carries the names of the route's query to `queryOf`. */
  readonly declaredQuery?: Query;
  /** Tells the caller something before the answer; absent where the transport cannot. */
  onProgress?(progress: Progress): void;
  /** True only for calls that the host has already authorised. */
  readonly bridgeAuthorized?: true;
  /** Aborts when the caller gives the call up before its answer has left. */
  readonly signal: AbortSignal;
}

/** The answer to one call; only the first `send` counts. */
export interface RouteReply<Payload = unknown> {
  code(status: number): RouteReply<Payload>;
  header(name: string, value: string): RouteReply<Payload>;
  headers(values: Readonly<Record<string, string>>): RouteReply<Payload>;
  type(contentType: string): RouteReply<Payload>;
  send(payload?: Payload): RouteReply<Payload>;
}

/**
 * Answers the call and resolves true, or resolves false without having touched the reply. A failure it lets
 * through is answered by the request gate.
 */
export type RouteHandler = (request: RouteRequest, reply: RouteReply) => Promise<boolean>;

/** Builds the handler of one area when the profile is open; takes from the services what it needs. */
export type RouteFactory = (services: RuntimeServices) => RouteHandler;
