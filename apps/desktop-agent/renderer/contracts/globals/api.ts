/** A request to the local runtime, answered as if it had been fetched. */
export type ApiRequest = (path: string, init?: RequestInit) => Promise<Response>;

export interface ApiGlobal {
  readonly request: ApiRequest;
}
