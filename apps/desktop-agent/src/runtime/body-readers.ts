import { isRecord, type JsonRecord } from '#shared/checks.ts';
import { codedError } from '#shared/coded-error.ts';
import type { RouteBody, RouteName, RouteNamed } from '#shared/contracts/routes.ts';
import { DEFAULT_BODY_LIMIT, VOICE_BODY_LIMIT } from './body-limits.ts';
import { invalidRequest, requestTooLargeError } from './request-errors.ts';
import type { RouteRequest } from './route.ts';

export interface VoiceRequest {
  readonly audio: Uint8Array;
  /** Not a number when the caller did not say. */
  readonly seconds: number;
  readonly meetingId: string;
  readonly mimeType: string;
}

/** A body as it arrived: the members that its route's contract names, with values that are still to be checked. */
export type Unchecked<Body> = unknown extends Body
  ? JsonRecord
  : { readonly [Name in Body extends unknown ? keyof Body : never]?: unknown };

/** The body of this route, unchecked, for whoever gets all of it. As a `JsonRecord` it would lose its names. */
export type BodyOf<Name extends RouteName> = Unchecked<RouteBody<RouteNamed<Name>>>;

/**
 * The body as a JSON record, an empty one when there is none. Anything else is refused; the members are still to be
 * checked.
 */
export function readJsonRequest<Body>(request: RouteRequest<Body>, limit?: number): Unchecked<Body>;
export function readJsonRequest(request: RouteRequest, limit = DEFAULT_BODY_LIMIT): JsonRecord {
  const { body } = request;
  const isText = !body || typeof body === 'string' || body instanceof Uint8Array;
  if (!isText && measure(body) > limit) throw requestTooLargeError();
  const value = isText ? parseJson(readRequestBody(request, limit)) : body;
  if (!isRecord(value)) throw invalidRequest('Request body must be a JSON object.');
  return value;
}

export function readRequestBody(request: RouteRequest, limit = DEFAULT_BODY_LIMIT): string {
  return Buffer.from(readRequestBuffer(request, limit)).toString();
}

export function readRequestBuffer({ body }: RouteRequest, limit = DEFAULT_BODY_LIMIT): Uint8Array {
  const bytes = body instanceof Uint8Array ? body : Buffer.from(String(body || ''));
  if (bytes.byteLength > limit) throw requestTooLargeError();
  return bytes;
}

/** A recording to transcribe, sent as a record over the bridge or as a form over HTTP. */
export async function readVoiceRequest(
  request: RouteRequest,
  limit = VOICE_BODY_LIMIT,
): Promise<Partial<VoiceRequest>> {
  if (hasMultipartContentType(request)) return readVoiceForm(request, limit);
  const body = restoreAudio(request.body);
  return readJsonRequest({ ...request, body }, limit);
}

export function hasJsonContentType({ headers }: RouteRequest): boolean {
  if (!Number(headers['content-length'] ?? 0)) return true;
  return (headers['content-type'] ?? '').toLowerCase().startsWith('application/json');
}

export function hasMultipartContentType({ headers }: RouteRequest): boolean {
  return /^multipart\/form-data;\s*boundary=/i.test(headers['content-type'] ?? '');
}

export function parseJson(text: string): unknown {
  if (!text) return {};
  try {
    return JSON.parse(text);
  } catch {
    throw codedError('INVALID_JSON', 'Request body must contain valid JSON.');
  }
}

/** The size of a body. Bytes inside a record count as what they are, not as what they would be in JSON. */
function measure(body: unknown): number {
  let bytes = 0;
  const text = JSON.stringify(body, function (this: Record<string, unknown>, key, value) {
    const original = this[key];
    if (!(original instanceof Uint8Array)) return value;
    bytes += original.byteLength;
    return '';
  });
  return bytes + Buffer.byteLength(text);
}

/**
 * The body with a recording as bytes. Callers whose channel knew only JSON sent these as a record from index
 * to value.
 */
function restoreAudio(body: unknown): unknown {
  if (typeof body !== 'object' || body === null || !('audio' in body)) return body;
  const { audio } = body;
  if (typeof audio !== 'object' || audio === null || audio instanceof Uint8Array) return body;
  return { ...body, audio: Uint8Array.from(Object.values(audio)) };
}

async function readVoiceForm(request: RouteRequest, limit: number): Promise<VoiceRequest> {
  const form = await parseForm(readRequestBuffer(request, limit), request.headers['content-type'] ?? '');
  const audio = form?.get('audio');
  const known = ['audio', 'seconds', 'meetingId'];
  if (
    !form ||
    !(audio instanceof File) ||
    !audio.size ||
    ![...form.keys()].every((key) => known.includes(key))
  ) {
    throw codedError('INVALID_MULTIPART', 'Voice request must contain one audio file.');
  }
  return {
    audio: new Uint8Array(await audio.arrayBuffer()),
    seconds: Number(form.get('seconds') ?? Number.NaN),
    meetingId: String(form.get('meetingId') ?? ''),
    // A file without a type of its own is given one that says nothing.
    mimeType: /^(audio|video)\//.test(audio.type) ? audio.type : 'audio/webm',
  };
}

function parseForm(bytes: Uint8Array, contentType: string): Promise<FormData | null> {
  return new Response(Buffer.from(bytes), { headers: { 'content-type': contentType } })
    .formData()
    .catch(() => null);
}
