import type {
  JsonText,
  KnownTarget,
  RouteAnswer,
  RouteAt,
  RouteBody,
  RouteProgress,
  RouteSuccess,
  RouteVerb,
} from '#shared/contracts/routes.ts';

/** A request to a route of the local runtime, answered as if it had been fetched. Its contract gives the types. */
export type ApiRequest = <Target extends string, Verb extends RouteVerb = 'GET'>(
  path: KnownTarget<Verb, Target>,
  options?: RouteOptions<Verb, NoInfer<RouteAt<Verb, Target>>>,
) => Promise<RouteResponse<RouteAt<Verb, Target>>>;

export interface RouteOptions<Verb extends RouteVerb, Route> extends Omit<RequestInit, 'method' | 'body'> {
  readonly method?: Verb;
  /** The record itself, in which byte arrays travel as bytes, or its `jsonText`. */
  readonly body?: RouteBody<Route> | JsonText<RouteBody<Route>>;
  readonly onProgress?: (progress: RouteProgress<Route>) => void;
}

export interface RouteResponse<Route> extends Omit<ApiResponse, 'json'> {
  json(): Promise<RouteAnswer<Route>>;
}

/** The options of any request, as the transport sees them. */
export interface ApiRequestOptions extends Omit<RequestInit, 'body'> {
  /** Text, form data with a recording, or any record or list; byte arrays in it travel as bytes. */
  readonly body?: BodyInit | object | null;
  /** Gets what the route reports before its answer, unless the answer itself is asked for as a stream. */
  readonly onProgress?: (progress: unknown) => void;
}

/** What callers may use of a response; a status of 0 means that the runtime could not be asked. */
export interface ApiResponse extends Pick<Response, 'ok' | 'status' | 'headers' | 'text' | 'json'> {
  /** Only with an "accept" header that contains "application/x-ndjson". */
  readonly body?: ReadableStream<Uint8Array> | null;
}

export interface ApiGlobal {
  readonly request: ApiRequest;
  /** The payload of a successful answer; anything else fails with an `ApiError`. */
  json<Target extends string, Verb extends RouteVerb = 'GET'>(
    path: KnownTarget<Verb, Target>,
    options?: RouteOptions<Verb, NoInfer<RouteAt<Verb, Target>>>,
  ): Promise<RouteSuccess<RouteAt<Verb, Target>>>;
}

export interface ApiError extends Error {
  readonly status: number;
  readonly payload: unknown;
}

/** How the host lends the page the runtime's routes. */
export interface ApiBridge {
  call(
    resource: string,
    options?: ApiRequestOptions,
    onProgress?: (progress: unknown) => void,
  ): Promise<ApiResult>;
  cancel(id: string): Promise<void>;
}

export interface ApiResult {
  readonly status: number;
  readonly headers?: Readonly<Record<string, string>>;
  readonly body?: unknown;
}
