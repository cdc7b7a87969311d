import { createPublicKey, type KeyObject, verify } from 'node:crypto';

/** The form of a signature: 64 bytes in base64. */
export const SIGNATURE = /^[A-Za-z0-9+/]{86}==$/;

/** Whether the service signed the value, whose members must still be in the order in which they came. */
export function isSignedByService(value: object, signature: string, publicKey: string): boolean {
  return isSignedText(JSON.stringify(value), signature, serviceKey(publicKey));
}

export function isSignedText(text: string, signature: string, key: KeyObject): boolean {
  return verify(null, Buffer.from(text), key, Buffer.from(signature, 'base64'));
}

/** The key that clients are configured with. Throws for a text that is none. */
export function serviceKey(publicKey: string): KeyObject {
  return createPublicKey({ key: Buffer.from(publicKey, 'base64'), format: 'der', type: 'spki' });
}
