/** One call of a runtime route that came over the process channel instead of the loopback listener. */
export interface ApiDispatchRequest {
  /** The HTTP verb as sent. */
  readonly method: string;
  /** Path and query exactly as an HTTP request target carries them: "/api/agents?refresh=1". */
  readonly url: string;
  /** Lower-case names. */
  readonly headers: Readonly<Record<string, string>>;
  /** A parsed JSON value that may hold byte arrays, a byte array, or a text that was not JSON; absent without a body. */
  readonly body?: unknown;
  readonly signal?: AbortSignal;
  /** True only for calls the host passed on, whose sender it has checked. */
  readonly bridgeAuthorized?: boolean;
  /** Takes every progress value that the route reports before its answer. */
  readonly onProgress?: (progress: unknown) => void;
}

/** A route's answer. A status of 404 or 500 is an answer too. */
export interface ApiDispatchResult {
  readonly status: number;
  /** Lower-case names. */
  readonly headers: Readonly<Record<string, string>>;
  readonly body?: unknown;
}
