// Judges what the system's authenticator has answered, and completes it for the website.
import { createHash, createPublicKey } from 'node:crypto';

import { isRecord, membersOf, textOf } from '#shared/checks.ts';
import type { PasskeyRequest } from './passkey-request.ts';

/** What the website gets: a credential with its byte values as base64url text, or an error. */
export type PasskeyResult = PasskeyFailure | PasskeyCredential;

export interface PasskeyFailure {
  readonly error: { readonly name: string; readonly message: string; readonly reason?: string };
}

export interface PasskeyCredential {
  readonly id: string;
  readonly clientDataJSON: string;
  readonly authenticatorData?: string;
  readonly attachment?: string | null;
  readonly extensions?: object;
  // Of a new one:
  readonly attestationObject?: string;
  readonly transports?: readonly string[];
  /** In the form of a certificate's; null for kinds of keys that have none here. */
  readonly publicKey?: string | null;
  readonly publicKeyAlgorithm?: number;
  // Of a known one:
  readonly signature?: string;
  readonly userHandle?: string | null;
}

const LONGEST_ANSWER = 1024 * 1024;
const FLAGS = { userPresent: 0x01, userVerified: 0x04, attestedCredential: 0x40 };
/** Where things stand in authenticator data. */
const AT = { flags: 32, model: 37, idLength: 53, id: 55 };

export const isFailure = (result: unknown): result is PasskeyFailure =>
  isRecord(result) && result.error !== undefined;

/** Fails for an answer that is none to this request. The signature is for the website to verify. */
export async function passkeyResponse(answer: unknown, request: PasskeyRequest): Promise<PasskeyResult> {
  if (isFailure(answer)) return answer;
  if (!isRecord(answer) || JSON.stringify(answer).length > LONGEST_ANSWER)
    throw new Error('Invalid passkey response.');
  const credential = answer as unknown as PasskeyCredential;
  checkClientData(credential, request);

  const completed =
    request.operation === 'create'
      ? { ...credential, ...(await completeNewCredential(credential, request)) }
      : credential;
  const { authenticatorData, id } = completed;
  if (request.operation === 'get') {
    const allowed = request.allowCredentials;
    if (allowed.length > 0 && !allowed.some((one) => one.id === id))
      throw new Error('Unrequested credential.');
  }
  checkAuthenticatorData(fromBase64(authenticatorData), request);
  return completed;
}

function checkClientData({ clientDataJSON }: PasskeyCredential, request: PasskeyRequest): void {
  const { origin, challenge, type, crossOrigin } = membersOf(
    JSON.parse(fromBase64(clientDataJSON).toString()),
  );
  const isOwn = origin === request.origin && challenge === request.challenge && crossOrigin !== true;
  if (!isOwn || type !== `webauthn.${request.operation}`) throw new Error('Invalid passkey client data.');
}

async function completeNewCredential(
  { id, attestationObject, attachment }: PasskeyCredential,
  request: Extract<PasskeyRequest, { operation: 'create' }>,
): Promise<Partial<PasskeyCredential>> {
  const { decode, decodeFirst, encode } = await import('cborg');
  const attestation = decode(fromBase64(attestationObject), { useMaps: true });
  const data: unknown = attestation instanceof Map && attestation.get('authData');
  if (!(data instanceof Uint8Array)) throw new Error('Invalid attestation.');
  // A copy: the model is taken out of it.
  const authData = Buffer.from(data);
  if (authData.length < AT.id || !((authData[AT.flags] ?? 0) & FLAGS.attestedCredential))
    throw new Error('Missing attested credential.');

  const keyAt = AT.id + authData.readUInt16BE(AT.idLength);
  const ownId = authData.subarray(AT.id, keyAt);
  if (keyAt === AT.id || keyAt > authData.length || ownId.toString('base64url') !== id)
    throw new Error('Invalid credential ID.');
  if (request.excludeCredentials.some((excluded) => excluded.id === id))
    throw new Error('Excluded credential returned.');
  if (request.attachment && attachment !== request.attachment)
    throw new Error('Unexpected authenticator attachment.');

  const isAnonymous = request.attestation === 'none';
  if (isAnonymous) authData.fill(0, AT.model, AT.idLength);
  const anonymous = () =>
    new Map<string, unknown>([
      ['fmt', 'none'],
      ['attStmt', new Map()],
      ['authData', authData],
    ]);
  const [key] = decodeFirst(authData.subarray(keyAt), { useMaps: true }) as [
    Map<number, unknown>,
    Uint8Array,
  ];
  const algorithm = Number(key.get(3));
  if (!request.algorithms.includes(algorithm)) throw new Error('Unrequested credential algorithm.');
  return {
    ...(isAnonymous && { attestationObject: toBase64(encode(anonymous())) }),
    authenticatorData: toBase64(authData),
    publicKeyAlgorithm: algorithm,
    publicKey: publicKeyOf(key, algorithm),
  };
}

/** The public key, from the authenticators' own notation, in which members have numbers. */
function publicKeyOf(key: Map<number, unknown>, algorithm: number): string | null {
  const [kind, curve] = [key.get(1), key.get(-1)];
  const text = (member: number) => toBase64(key.get(member) as Uint8Array);
  const jwk =
    algorithm === -7 && kind === 2 && curve === 1
      ? { kty: 'EC', crv: 'P-256', x: text(-2), y: text(-3) }
      : algorithm === -257 && kind === 3
        ? { kty: 'RSA', n: text(-1), e: text(-2) }
        : undefined;
  return jwk
    ? toBase64(createPublicKey({ key: jwk, format: 'jwk' }).export({ type: 'spki', format: 'der' }))
    : null;
}

function checkAuthenticatorData(data: Buffer, { rpId, userVerification }: PasskeyRequest): void {
  const isForSite = data.subarray(0, AT.flags).equals(createHash('sha256').update(rpId).digest());
  const required = FLAGS.userPresent | (userVerification === 'required' ? FLAGS.userVerified : 0);
  const hasFlags = ((data[AT.flags] ?? 0) & required) === required;
  if (data.length < AT.model || !isForSite || !hasFlags) throw new Error('Invalid authenticator data.');
}

const fromBase64 = (text: unknown) => Buffer.from(textOf(text), 'base64url');
const toBase64 = (bytes: Uint8Array) => Buffer.from(bytes).toString('base64url');
