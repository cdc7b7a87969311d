// What a website may ask of the system's authenticator, checked against who it really is.

import { getDomain } from 'tldts';
import { isIntegerWithin, isOneOf, isRecord, listOf, membersOf } from '#shared/checks.ts';
import { isWithinDomain } from '#shared/web/web-url.ts';

export type PasskeyOperation = 'get' | 'create';

/** A website's request for a passkey, as the page's script sends it. All of it is the page's own word. */
export interface PasskeyPageRequest {
  readonly operation: PasskeyOperation;
  /** The page's options, with every byte value as base64url text. */
  readonly publicKey: Readonly<Record<string, unknown>>;
  readonly mediation: unknown;
  /** Names the request when the page cancels it. */
  readonly requestId: string;
}

interface CommonRequest {
  readonly origin: string;
  /** The site that the passkey belongs to: the page's host, or a domain above it. */
  readonly rpId: string;
  readonly challenge: string;
  readonly timeout: number;
  readonly userVerification: Requirement;
}

/** A checked request, which the add-on gets as JSON. Byte values are base64url text. */
export type PasskeyRequest =
  | (CommonRequest & { readonly operation: 'get'; readonly allowCredentials: readonly Descriptor[] })
  | (CommonRequest & {
      readonly operation: 'create';
      readonly algorithms: readonly number[];
      readonly user: { readonly id: string; readonly name: string; readonly displayName: string };
      readonly excludeCredentials: readonly Descriptor[];
      readonly attachment: 'platform' | 'cross-platform' | null;
      readonly residentKey: Requirement;
      readonly attestation: 'none' | 'indirect' | 'direct';
    });

type Requirement = (typeof REQUIREMENTS)[number];
type Descriptor = { readonly id: string; readonly type: 'public-key' };

const REQUIREMENTS = ['required', 'preferred', 'discouraged'] as const;
const ATTACHMENTS = ['platform', 'cross-platform'] as const;
const ATTESTATIONS = ['none', 'indirect', 'direct', 'enterprise'] as const;
const [ES256, RS256] = [-7, -257];

const TIMEOUT_MS = { least: 15_000, most: 120_000 };
const MOST = { bytes: 65_536, userId: 64, descriptors: 128, algorithms: 64, name: 1_024 };

type ErrorName = 'TypeError' | 'SecurityError' | 'NotSupportedError' | 'NotAllowedError';

/** An error that the website gets under this name. */
function refusal(name: ErrorName, message: string): Error {
  return Object.assign(new Error(message), { name });
}

/** Fails with an error for the website. `origin` is that of the asking frame, as the engine knows it. */
export function normalizePasskeyRequest(given: unknown, origin: string): PasskeyRequest {
  const { operation, publicKey, mediation } = membersOf(given);
  if (!isOneOf(operation, ['get', 'create'] as const))
    throw refusal('TypeError', 'Invalid credential operation.');
  const url = URL.parse(origin);
  if (url?.protocol !== 'https:') throw refusal('SecurityError', 'Passkeys require HTTPS.');
  if (!isRecord(publicKey)) throw refusal('TypeError', 'Missing public key options.');

  const rp = membersOf(publicKey.rp);
  const rpId = (operation === 'create' ? rp.id : publicKey.rpId) ?? url.hostname;
  if (!isOwnSite(rpId, url.hostname))
    throw refusal('SecurityError', 'The relying party does not match this website.');
  checkMediation(mediation);
  checkExtensions(membersOf(publicKey.extensions));

  const challenge = bytes(publicKey.challenge, 1);
  const timeout = Number(publicKey.timeout === undefined ? TIMEOUT_MS.most : publicKey.timeout);
  const selection = membersOf(publicKey.authenticatorSelection);
  const verification = publicKey.userVerification ?? selection.userVerification;
  const userVerification = choice(verification, REQUIREMENTS, 'preferred');
  if (Number.isNaN(timeout)) throw refusal('TypeError', 'Invalid credential timeout.');
  const common = {
    origin,
    rpId,
    challenge,
    timeout: Math.min(Math.max(timeout, TIMEOUT_MS.least), TIMEOUT_MS.most),
    userVerification,
  };
  if (operation === 'get')
    return { operation, ...common, allowCredentials: descriptors(publicKey.allowCredentials) };

  const { name, displayName, id } = membersOf(publicKey.user);
  if (!isName(name) || name === '' || !isName(displayName) || typeof rp.name !== 'string')
    throw refusal('TypeError', 'Invalid passkey account.');
  return {
    operation,
    ...common,
    algorithms: algorithmsOf(publicKey.pubKeyCredParams),
    user: { id: bytes(id, 1, MOST.userId), name, displayName },
    excludeCredentials: descriptors(publicKey.excludeCredentials),
    attachment: choice(selection.authenticatorAttachment, ATTACHMENTS, null),
    residentKey: choice(
      selection.residentKey,
      REQUIREMENTS,
      selection.requireResidentKey ? 'required' : 'discouraged',
    ),
    attestation: attestationOf(publicKey.attestation),
  };
}

/**
 * Whether a page may use passkeys of this site. A page may act for its own host and for the domains above it
 * that one owner has.
 */
function isOwnSite(rpId: unknown, host: string): rpId is string {
  if (typeof rpId !== 'string' || rpId !== rpId.toLowerCase() || rpId.endsWith('.')) return false;
  return getDomain(rpId, { allowPrivateDomains: true }) !== null && isWithinDomain(host, rpId);
}

function checkMediation(mediation: unknown): void {
  if (mediation === 'conditional')
    throw refusal(
      'NotSupportedError',
      "Passkey autofill is not available. Use the website's passkey sign-in button.",
    );
  if (mediation === 'silent') throw refusal('NotAllowedError', 'Passkeys require user interaction.');
  if (!isOneOf(mediation, [undefined, 'optional', 'required']))
    throw refusal('TypeError', 'Invalid mediation.');
}

function checkExtensions({ appid, appidExclude, largeBlob, prf }: Readonly<Record<string, unknown>>): void {
  const { support, read, write } = membersOf(largeBlob);
  if (appid || appidExclude || prf || support === 'required' || read || write)
    throw refusal('NotSupportedError', 'This passkey extension is not supported yet.');
}

function algorithmsOf(parameters: unknown): number[] {
  const algorithms = listOf(parameters).map((parameter) => {
    const { type, alg } = membersOf(parameter);
    return type === 'public-key' && Number.isInteger(alg) ? Number(alg) : Number.NaN;
  });
  if (!isIntegerWithin(algorithms.length, 1, MOST.algorithms) || algorithms.some(Number.isNaN))
    throw refusal('TypeError', 'Invalid credential algorithms.');
  if (!algorithms.some((algorithm) => algorithm === ES256 || algorithm === RS256))
    throw refusal('NotSupportedError', 'No supported passkey algorithm.');
  return algorithms;
}

function attestationOf(value: unknown): 'none' | 'indirect' | 'direct' {
  const attestation = choice(value, ATTESTATIONS, 'none');
  if (attestation === 'enterprise')
    throw refusal('NotSupportedError', 'Enterprise attestation is not supported.');
  return attestation;
}

const isName = (value: unknown): value is string => typeof value === 'string' && value.length <= MOST.name;

/**
 * Checks a text of bytes, and gives it back when it is the one way to write them and their number is allowed.
 */
function bytes(value: unknown, least = 0, most = MOST.bytes): string {
  const isText =
    typeof value === 'string' && value.length <= Math.ceil((most * 4) / 3) && /^[\w-]*$/.test(value);
  if (!isText) throw refusal('TypeError', 'Invalid credential bytes.');
  const decoded = Buffer.from(value, 'base64url');
  if (decoded.toString('base64url') !== value || !isIntegerWithin(decoded.length, least, most))
    throw refusal('TypeError', 'Invalid credential length.');
  return value;
}

function choice<Choice extends string, Otherwise>(
  value: unknown,
  choices: readonly Choice[],
  otherwise: Otherwise,
): Choice | Otherwise {
  if (value === undefined) return otherwise;
  if (!isOneOf(value, choices)) throw refusal('TypeError', 'Invalid passkey option.');
  return value;
}

function descriptors(list: unknown): Descriptor[] {
  if (list === undefined) return [];
  if (!Array.isArray(list) || list.length > MOST.descriptors)
    throw refusal('TypeError', 'Invalid credential list.');
  return list.map((entry) => {
    const { id, type } = membersOf(entry);
    if (type !== 'public-key') throw refusal('TypeError', 'Invalid credential type.');
    return { id: bytes(id, 1), type };
  });
}
