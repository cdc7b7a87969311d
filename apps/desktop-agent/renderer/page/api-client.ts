import { serializeBridgeBody } from '#shared/bridge/serialize-body.in-page.ts';
import type {
  ApiBridge,
  ApiError,
  ApiGlobal,
  ApiRequestOptions,
  ApiResponse,
} from '../contracts/globals/api.ts';
import { bridgeResponse, bridgeStreamingResponse } from './api-responses.ts';

const STREAM_TYPE = 'application/x-ndjson';

export interface ApiClientEnvironment {
  /** Absent in a page opened outside the application; requests then go to the page's own origin. */
  readonly bridge: () => ApiBridge | undefined;
  readonly fetch: typeof globalThis.fetch;
}

/** How the UI's scripts talk to the runtime: as if its routes were served by the page's own origin. */
export function createApiClient(environment: ApiClientEnvironment): ApiGlobal {
  async function request(path: string, options: ApiRequestOptions = {}): Promise<ApiResponse> {
    const { onProgress, ...transport } = options;
    const bridge = environment.bridge();
    if (!bridge) return fetchFromOrigin(path, transport);
    const prepared = { ...transport, body: (await serializeBridgeBody(transport.body)) as object };
    if (wantsStream(transport.headers)) return bridgeStreamingResponse(bridge, path, prepared);
    return bridgeResponse(await bridge.call(path, prepared, onProgress));
  }

  function fetchFromOrigin(path: string, options: ApiRequestOptions): Promise<Response> {
    const headers = new Headers(options.headers);
    const isText = typeof options.body === 'string' && options.body !== '';
    if (isText && !headers.has('content-type')) headers.set('content-type', 'application/json');
    return environment.fetch(path, { credentials: 'same-origin', ...(options as RequestInit), headers });
  }

  async function json(path: string, options?: ApiRequestOptions) {
    const response = await request(path, options);
    const payload = await payloadOf(response);
    if (response.ok && payload?.ok !== false) return payload;
    throw apiError(response.status, payload);
  }

  // The routes are held to their answers by the same contracts.
  return Object.freeze({ request, json }) as ApiGlobal;
}

/** An answer without JSON has no payload; an answer that never came is a failure. */
async function payloadOf(response: ApiResponse) {
  try {
    return await response.json();
  } catch (error) {
    if (error instanceof SyntaxError) return {};
    throw error;
  }
}

function wantsStream(headers: HeadersInit = {}): boolean {
  return Boolean(new Headers(headers).get('accept')?.includes(STREAM_TYPE));
}

function apiError(status: number, payload: { readonly error?: unknown } | null): ApiError {
  const message = payload?.error ? String(payload.error) : `Request failed with status ${status}.`;
  return Object.assign(new Error(message), { status, payload });
}
