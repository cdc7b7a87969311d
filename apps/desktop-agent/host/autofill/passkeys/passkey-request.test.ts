import { expect, test } from 'vitest';

import { normalizePasskeyRequest } from './passkey-request.ts';

const ORIGIN = 'https://login.example.com';
const text = (length: number) => Buffer.alloc(length, 1).toString('base64url');

const get = (publicKey: object = {}, more: object = {}) => ({
  operation: 'get',
  publicKey: { challenge: text(32), ...publicKey },
  ...more,
});
const create = (publicKey: object = {}) => ({
  operation: 'create',
  publicKey: {
    challenge: text(32),
    rp: { name: 'Shop' },
    user: { id: text(64), name: 'ada', displayName: '' },
    pubKeyCredParams: [-8, -7].map((alg) => ({ type: 'public-key', alg })),
    ...publicKey,
  },
});

test.each([
  [
    get(),
    { rpId: 'login.example.com', timeout: 120_000, userVerification: 'preferred', allowCredentials: [] },
  ],
  [get({ rpId: 'example.com', timeout: 5_000 }), { rpId: 'example.com', timeout: 15_000 }],
  [get({ timeout: Number.POSITIVE_INFINITY }), { timeout: 120_000 }],
  [get({ timeout: null }), { timeout: 15_000 }],
  [
    get({ allowCredentials: [{ type: 'public-key', id: 'AQ', transports: ['usb'] }] }),
    { allowCredentials: [{ type: 'public-key', id: 'AQ' }] },
  ],
  [create(), { algorithms: [-8, -7], residentKey: 'discouraged', attachment: null, attestation: 'none' }],
  [
    create({ authenticatorSelection: { requireResidentKey: true, userVerification: 'required' } }),
    { residentKey: 'required', userVerification: 'required' },
  ],
  [
    create({ authenticatorSelection: { requireResidentKey: true, residentKey: 'preferred' } }),
    { residentKey: 'preferred' },
  ],
])('%j is asked of the authenticator', (given, request) => {
  expect(normalizePasskeyRequest(given, ORIGIN)).toMatchObject(request);
});

const FOREIGN = 'The relying party does not match this website.';
test.each([
  [{ operation: 'delete' }, 'TypeError', 'Invalid credential operation.'],
  [{ operation: 'get' }, 'TypeError', 'Missing public key options.'],
  [get({ rpId: 'com' }), 'SecurityError', FOREIGN],
  [get({ rpId: 'Example.com' }), 'SecurityError', FOREIGN],
  [get({ rpId: 'example.com.' }), 'SecurityError', FOREIGN],
  [get({ rpId: 'n.example.com' }), 'SecurityError', FOREIGN],
  [get({ rpId: 'ample.com' }), 'SecurityError', FOREIGN],
  [get({}, { mediation: 'silent' }), 'NotAllowedError', 'Passkeys require user interaction.'],
  [get({}, { mediation: 'now' }), 'TypeError', 'Invalid mediation.'],
  [get({ extensions: { prf: {} } }), 'NotSupportedError', 'This passkey extension is not supported yet.'],
  [get({ timeout: 'soon' }), 'TypeError', 'Invalid credential timeout.'],
  [get({ timeout: 'soon', userVerification: 'no' }), 'TypeError', 'Invalid passkey option.'],
  [get({ challenge: '' }), 'TypeError', 'Invalid credential length.'],
  // The last character carries bits that belong to no byte.
  [get({ challenge: 'AR' }), 'TypeError', 'Invalid credential length.'],
  [
    get({ allowCredentials: Array(129).fill({ type: 'public-key', id: 'AQ' }) }),
    'TypeError',
    'Invalid credential list.',
  ],
  [
    create({ user: { id: text(65), name: 'ada', displayName: '' } }),
    'TypeError',
    'Invalid credential bytes.',
  ],
  [create({ user: { id: text(1), name: '', displayName: '' } }), 'TypeError', 'Invalid passkey account.'],
  [
    create({ pubKeyCredParams: [{ type: 'public-key', alg: -8 }] }),
    'NotSupportedError',
    'No supported passkey algorithm.',
  ],
  [create({ attestation: 'enterprise' }), 'NotSupportedError', 'Enterprise attestation is not supported.'],
])('%j is refused', (given, name, message) => {
  expect(() => normalizePasskeyRequest(given, ORIGIN)).toThrow(expect.objectContaining({ name, message }));
});

test('a shared hosting domain belongs to nobody, and neither does an address without a name', () => {
  for (const [rpId, origin] of [
    ['github.io', 'https://ada.github.io'],
    ['127.0.0.1', 'https://127.0.0.1'],
  ])
    expect(() => normalizePasskeyRequest(get({ rpId }), origin as string)).toThrow(FOREIGN);
  expect(() => normalizePasskeyRequest(get(), 'http://example.com')).toThrow('Passkeys require HTTPS.');
});
