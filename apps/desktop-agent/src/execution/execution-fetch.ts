import { neverConnected } from '#common/network/never-connected.ts';
import { runExternalOperation } from './external-operation.ts';
import { externalOperationKey } from './operation-key.ts';
import { raceRequestCancellation } from './request-cancellation.ts';

export interface ExecutionFetchOptions {
  fetchImpl?: typeof fetch;
  signal?: AbortSignal | null;
  timeoutMs?: number;
  maxBytes?: number;
  rootDir?: string;
  effect?: 'read' | 'write';
  key?: unknown;
}

const MAXIMUM_RESPONSE_BYTES = 2 * 1024 * 1024;

/** One HTTP request with the reading of its body, as one call that can be watched and is never repeated. */
export function fetchExecutionResponse(
  url: string,
  request: RequestInit = {},
  options: ExecutionFetchOptions = {},
): Promise<{ response: Response; text: string }> {
  const { fetchImpl = fetch, maxBytes, ...rest } = options;
  const method = request.method ?? 'GET';
  const effect = rest.effect ?? (/^(get|head)$/i.test(method) ? 'read' : 'write');
  const key = rest.key ?? externalOperationKey([url, method, request.body ?? null]);
  return runExternalOperation(
    {
      ...rest,
      effect,
      key,
      confirmedRejection: (error) => request.redirect === 'manual' && neverConnected(error),
      refused: ({ response }) => isRefusal(response.status),
    },
    async (signal) => {
      const response = await fetchImpl(url, { ...request, signal });
      return { response, text: await readResponseText(response, signal, maxBytes) };
    },
  );
}

/** A status that says that another attempt is or was under way, or that part of the work was done. */
const AMBIGUOUS_CLIENT_ERRORS = new Set([408, 409, 424, 499]);

function isRefusal(status: number): boolean {
  return status >= 400 && status < 500 && !AMBIGUOUS_CLIENT_ERRORS.has(status);
}

export async function readResponseText(
  response: Response,
  signal?: AbortSignal | null,
  maxBytes = MAXIMUM_RESPONSE_BYTES,
): Promise<string> {
  if (!response.body) {
    const text = await raceRequestCancellation(signal, () => response.text());
    checkSize(Buffer.byteLength(text), maxBytes);
    return text;
  }
  const reader = response.body.getReader();
  const chunks: Uint8Array[] = [];
  let size = 0;
  try {
    for (;;) {
      const { done, value } = await raceRequestCancellation(signal, () => reader.read());
      if (done) return new TextDecoder().decode(Buffer.concat(chunks));
      size += value.byteLength;
      checkSize(size, maxBytes);
      chunks.push(value);
    }
  } finally {
    reader.cancel().catch(() => {});
  }
}

function checkSize(bytes: number, maxBytes: number): void {
  if (bytes > maxBytes) throw new Error('The external response is too large.');
}
