import { createPublicKey, verify } from 'node:crypto';

/** Whether the service signed the value, whose members must still be in the order in which they came. */
export function isSignedByService(value: object, signature: string, publicKey: string): boolean {
  const key = createPublicKey({ key: Buffer.from(publicKey, 'base64'), format: 'der', type: 'spki' });
  return verify(null, Buffer.from(JSON.stringify(value)), key, Buffer.from(signature, 'base64'));
}
