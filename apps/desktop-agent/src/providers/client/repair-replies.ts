import { isRecord, membersOf } from '#shared/checks.ts';
import { parseJson, parseJsonExactly } from '#shared/parse-json.ts';

/** What stands in these is the server's own, and null a value like others. */
const OPAQUE = new Set(['structuredContent', 'inputSchema', 'outputSchema']);
const FAULT = /null|\d{16}|"structuredContent"\s*:\s*[^{\s]/;

/**
 * Many servers write null for a member that they leave out, or give a list as structured content, which must be an
 * object. The protocol's client would take the whole reply, also that of a finished write, for none. Ids that it would
 * round come as their digits.
 */
export function repairReplies(response: Response): Response {
  const type = response.headers.get('content-type') ?? '';
  const repair = /^application\/json\b/i.test(type)
    ? wholeReply()
    : /^text\/event-stream\b/i.test(type)
      ? eventByEvent()
      : null;
  if (!response.body || !repair) return response;
  const body = response.body
    .pipeThrough(new TextDecoderStream())
    .pipeThrough(repair)
    .pipeThrough(new TextEncoderStream());
  return new Response(body, response);
}

function wholeReply(): TransformStream<string, string> {
  let text = '';
  return new TransformStream({
    transform(chunk) {
      text += chunk;
    },
    flush: (out) => out.enqueue(repaired(text)),
  });
}

function eventByEvent(): TransformStream<string, string> {
  let rest = '';
  const repairedLine = (line: string) =>
    line.replace(/^(data: ?)(.*)/, (_, field: string, data: string) => field + repaired(data));
  return new TransformStream({
    transform(chunk, out) {
      const lines = (rest + chunk).split(/(?<=[\r\n])/);
      rest = /[\r\n]$/.test(chunk) ? '' : (lines.pop() ?? '');
      for (const line of lines) out.enqueue(repairedLine(line));
    },
    flush: (out) => out.enqueue(repairedLine(rest)),
  });
}

function repaired(text: string): string {
  const message = FAULT.test(text) ? membersOf(withoutNulls(parseJson(text))) : {};
  const { result } = message;
  if (!isRecord(result)) return text;
  const given = membersOf(membersOf(parseJsonExactly(text)).result).structuredContent ?? undefined;
  if (given === undefined || isRecord(given))
    return JSON.stringify({ ...message, result: { ...result, structuredContent: given } });
  // It becomes an object in the protocol's own way.
  return JSON.stringify({ ...message, result: { ...result, structuredContent: { result: given } } });
}

function withoutNulls(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutNulls);
  if (!isRecord(value)) return value;
  const members = Object.entries(value).filter(([, member]) => member !== null);
  return Object.fromEntries(
    members.map(([name, member]) => [name, OPAQUE.has(name) ? member : withoutNulls(member)]),
  );
}
