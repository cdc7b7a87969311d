import { parseJson } from '#shared/parse-json.ts';
import type { ApiBridge, ApiRequestOptions, ApiResponse, ApiResult } from '../contracts/globals/api.ts';

/** The runtime's answer in the shape of a fetched one. */
export function bridgeResponse({ status, headers, body }: ApiResult): ApiResponse {
  return {
    ok: status >= 200 && status < 300,
    status,
    headers: new Headers(headers),
    json: async () => (typeof body === 'string' ? (parseJson(body) ?? {}) : (body ?? {})),
    text: async () => (typeof body === 'string' ? body : JSON.stringify(body ?? '')),
  };
}

/**
 * Answers at once with a stream of JSON lines: one for everything the route reports, then its answer. A reader that
 * stops reading does not stop the route.
 */
export function bridgeStreamingResponse(
  bridge: ApiBridge,
  path: string,
  options: ApiRequestOptions,
): ApiResponse {
  const lines = createLineStream();
  const answer = bridge.call(path, options, (progress) => lines.write({ type: 'progress', progress }));
  answer
    .then(
      ({ body }) => lines.write(isFinalRecord(body) ? body : { type: 'error' }),
      () => lines.write({ type: 'error' }),
    )
    .finally(lines.close);
  return {
    ok: true,
    status: 200,
    headers: new Headers({ 'content-type': 'application/x-ndjson' }),
    body: lines.stream,
    json: async () => bridgeResponse(await answer).json(),
    text: async () => JSON.stringify((await answer).body ?? ''),
  };
}

interface LineStream {
  readonly stream: ReadableStream<Uint8Array>;
  write(record: unknown): void;
  close(): void;
}

/** Takes records for as long as somebody reads. */
function createLineStream(): LineStream {
  const encoder = new TextEncoder();
  let controller: ReadableStreamDefaultController<Uint8Array> | undefined;
  const stream = new ReadableStream<Uint8Array>({
    start: (started) => {
      controller = started;
    },
    cancel: () => {
      controller = undefined;
    },
  });
  return {
    stream,
    write: (record) => controller?.enqueue(encoder.encode(`${JSON.stringify(record)}\n`)),
    close: () => {
      controller?.close();
      controller = undefined;
    },
  };
}

function isFinalRecord(body: unknown): boolean {
  const type = typeof body === 'object' && body !== null && 'type' in body ? body.type : undefined;
  return type === 'result' || type === 'error';
}
