// An authenticator for tests, in the place of the system's: it makes real keys and signs with them.
import { createHash, generateKeyPairSync, type KeyObject, randomBytes, sign } from 'node:crypto';
import { encode } from 'cborg';

import type { PasskeyRequest } from '../passkey-request.ts';
import type { PasskeyAddon } from '../passkey-service.ts';

export interface SoftwareAuthenticator extends PasskeyAddon {
  readonly requests: readonly PasskeyRequest[];
  readonly cancelled: readonly string[];
  /** Comes between the authenticator and its answer. */
  hold: Promise<unknown>;
}

/** The model that it claims to be. */
export const MODEL = Buffer.alloc(16, 7);

export function createSoftwareAuthenticator(): SoftwareAuthenticator {
  const keys = new Map<string, { readonly key: KeyObject; readonly userHandle: string }>();
  const requests: PasskeyRequest[] = [];
  const cancelled: string[] = [];
  const base64 = (bytes: Uint8Array) => Buffer.from(bytes).toString('base64url');
  const sha256 = (data: string | Uint8Array) => createHash('sha256').update(data).digest();

  function authenticatorData(rpId: string, credential: Uint8Array = new Uint8Array()): Buffer {
    const flags = 0x05 | (credential.length > 0 ? 0x40 : 0);
    return Buffer.concat([sha256(rpId), Buffer.of(flags, 0, 0, 0, 0), credential]);
  }

  function create(request: Extract<PasskeyRequest, { operation: 'create' }>) {
    const { privateKey, publicKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
    const id = randomBytes(20);
    keys.set(base64(id), { key: privateKey, userHandle: request.user.id });
    const { x = '', y = '' } = publicKey.export({ format: 'jwk' });
    const cose = new Map<number, unknown>([
      [1, 2],
      [3, -7],
      [-1, 1],
      [-2, Buffer.from(x, 'base64url')],
      [-3, Buffer.from(y, 'base64url')],
    ]);
    const authData = authenticatorData(
      request.rpId,
      Buffer.concat([MODEL, Buffer.of(0, id.length), id, encode(cose)]),
    );
    return {
      id: base64(id),
      attestationObject: base64(encode({ fmt: 'none', attStmt: {}, authData })),
      transports: ['internal'],
      attachment: 'platform',
    };
  }

  function get(request: Extract<PasskeyRequest, { operation: 'get' }>, clientDataJSON: string) {
    const { allowCredentials, rpId } = request;
    const id = allowCredentials.find((one) => keys.has(one.id))?.id ?? [...keys.keys()][0] ?? '';
    const known = keys.get(id);
    if (!known) return { error: { name: 'NotAllowedError', message: 'No passkey.' } };
    const data = authenticatorData(rpId);
    return {
      id,
      authenticatorData: base64(data),
      signature: base64(sign('sha256', Buffer.concat([data, sha256(clientDataJSON)]), known.key)),
      userHandle: known.userHandle,
      attachment: 'platform',
    };
  }

  const authenticator: SoftwareAuthenticator = {
    requests,
    cancelled,
    hold: Promise.resolve(),
    status: () => ({ available: true }),
    cancel: (id) => void cancelled.push(id),
    async request(_id, text) {
      const request: PasskeyRequest = JSON.parse(text);
      requests.push(request);
      await authenticator.hold;
      const { operation, challenge, origin } = request;
      const clientData = JSON.stringify({
        type: `webauthn.${operation}`,
        challenge,
        origin,
        crossOrigin: false,
      });
      const answer = operation === 'create' ? create(request) : get(request, clientData);
      return { clientDataJSON: base64(Buffer.from(clientData)), ...answer };
    },
  };
  return authenticator;
}
