import { createPrivateKey, createPublicKey, generateKeyPairSync, sign } from 'node:crypto';

export interface SigningState {
  readonly privateKey: string;
}

export function newSigningKey(): SigningState {
  const { privateKey } = generateKeyPairSync('ed25519');
  return { privateKey: privateKey.export({ format: 'der', type: 'pkcs8' }).toString('base64') };
}

export type Signer = ReturnType<typeof createSigner>;

/** Signs what clients accept only from the service itself. */
export function createSigner({ privateKey }: SigningState) {
  const key = createPrivateKey({ key: Buffer.from(privateKey, 'base64'), format: 'der', type: 'pkcs8' });
  const signText = (text: string) => sign(null, Buffer.from(text), key).toString('base64');
  return Object.freeze({
    /** The public key in the form that clients are configured with. */
    publicKey: createPublicKey(key).export({ format: 'der', type: 'spki' }).toString('base64'),
    /** The signature of the value's compact JSON text, its members in the order in which they are sent. */
    sign: (value: object) => signText(JSON.stringify(value)),
    signText,
  });
}
