// The frames that senders and receivers exchange: a length, then one record in protocol-buffer encoding.

export const NAMESPACE = Object.freeze({
  CONNECTION: 'urn:x-cast:com.google.cast.tp.connection',
  HEARTBEAT: 'urn:x-cast:com.google.cast.tp.heartbeat',
  RECEIVER: 'urn:x-cast:com.google.cast.receiver',
  MEDIA: 'urn:x-cast:com.google.cast.media',
});

export interface CastMessage {
  readonly sourceId: string;
  readonly destinationId: string;
  readonly namespace: string;
  /** What the JSON text says; null without one. */
  readonly payload: unknown;
}

const MAX_FRAME_BYTES = 1024 * 1024;
const LENGTH_BYTES = 4;
const VARINT = 0;
const LENGTH_DELIMITED = 2;
const LONGEST_VARINT = 6;

export function encodeCastFrame({ sourceId, destinationId, namespace, payload }: CastMessage): Buffer {
  const body = Buffer.concat([
    // Version 1.0 of the protocol.
    varint(8),
    varint(0),
    lengthDelimited(2, sourceId),
    lengthDelimited(3, destinationId),
    lengthDelimited(4, namespace),
    // The payload is text.
    varint(40),
    varint(0),
    lengthDelimited(6, JSON.stringify(payload)),
  ]);
  const length = Buffer.alloc(LENGTH_BYTES);
  length.writeUInt32BE(body.length);
  return Buffer.concat([length, body]);
}

export function decodeCastMessage(body: Buffer): CastMessage {
  const texts = new Map<number, string>();
  let at = 0;
  const readNumber = () => {
    const { value, next } = readVarint(body, at);
    at = next;
    return value;
  };
  while (at < body.length) {
    const tag = readNumber();
    const wireType = tag % 8;
    if (wireType !== VARINT && wireType !== LENGTH_DELIMITED) throw new Error('Unsupported wire type');
    const value = readNumber();
    if (wireType === VARINT) continue;
    if (at + value > body.length) throw new Error('Malformed field');
    texts.set(Math.floor(tag / 8), body.toString('utf8', at, at + value));
    at += value;
  }
  const payload = texts.get(6);
  return {
    sourceId: texts.get(2) ?? '',
    destinationId: texts.get(3) ?? '',
    namespace: texts.get(4) ?? '',
    payload: payload === undefined ? null : JSON.parse(payload),
  };
}

/** Joins what arrives in pieces. A message that makes no sense is left out; one that is far too large fails. */
export function createFrameReader(): { push(chunk: Buffer): CastMessage[] } {
  let waiting: Buffer = Buffer.alloc(0);

  function push(chunk: Buffer): CastMessage[] {
    waiting = Buffer.concat([waiting, chunk]);
    const messages: CastMessage[] = [];
    while (waiting.length >= LENGTH_BYTES) {
      const length = waiting.readUInt32BE();
      if (length > MAX_FRAME_BYTES) throw new Error('Cast frame too large');
      const end = LENGTH_BYTES + length;
      if (waiting.length < end) break;
      const body = waiting.subarray(LENGTH_BYTES, end);
      waiting = waiting.subarray(end);
      try {
        messages.push(decodeCastMessage(body));
      } catch {
        // The next one may be in order.
      }
    }
    return messages;
  }

  return Object.freeze({ push });
}

function varint(value: number): Buffer {
  const bytes: number[] = [];
  let rest = value;
  for (; rest > 127; rest = Math.floor(rest / 128)) bytes.push((rest % 128) + 128);
  return Buffer.from([...bytes, rest]);
}

function lengthDelimited(field: number, text: string): Buffer {
  const data = Buffer.from(text);
  return Buffer.concat([varint(field * 8 + LENGTH_DELIMITED), varint(data.length), data]);
}

function readVarint(bytes: Buffer, start: number): { readonly value: number; readonly next: number } {
  let value = 0;
  for (let index = 0; index < LONGEST_VARINT; index++) {
    const byte = bytes[start + index];
    if (byte === undefined) break;
    value += (byte % 128) * 128 ** index;
    if (byte < 128) return { value, next: start + index + 1 };
  }
  throw new Error('Malformed varint');
}
