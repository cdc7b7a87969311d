/** Whether the bytes hold this signature, written with one character for each byte. */
export function holdsAt(bytes: Buffer, offset: number, signature: string): boolean {
  return bytes.toString('latin1', offset, offset + signature.length) === signature;
}

export const isPdf = (bytes: Buffer): boolean => holdsAt(bytes, 0, '%PDF-');
export const isPng = (bytes: Buffer): boolean => holdsAt(bytes, 0, '\x89PNG\r\n\x1a\n');
