import { createValueCodec } from './values.in-page.ts';

/** Turns values into text and back, at the host's end. */
export const values = createValueCodec({
  encode: (bytes) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64'),
  // A copy of its own memory: small buffers of Node share one.
  decode: (text) => Uint8Array.from(Buffer.from(text, 'base64')),
});
