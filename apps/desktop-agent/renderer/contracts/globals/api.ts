/** A request to the local runtime, answered as if it had been fetched. */
export type ApiRequest = (path: string, options?: ApiRequestOptions) => Promise<ApiResponse>;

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
  json<Payload = unknown>(path: string, options?: ApiRequestOptions): Promise<Payload>;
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
