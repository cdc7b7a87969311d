import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

import { personalDetailsOf } from '#shared/autofill/personal-details-fields.ts';
import type { FieldOwner } from '../field-request.ts';
import { createFormUrlHistory } from './form-url-history.ts';
import { personalDetailSuggestions } from './personal-detail-suggestions.ts';
import { createPersonalDetailsStore } from './personal-details-store.ts';
import type { Sealing } from './sealed-file.ts';
import { validatePersonalDetails } from './validate-personal-details.ts';

/**
 * XOR with a constant undoes itself, so one function both seals and opens. The result still
 * differs from the plain text, which lets the tests search the files for leaked values.
 */
const flip = (bytes: Uint8Array) => Buffer.from(bytes).map((byte) => byte ^ 0x5a);
const sealing: Sealing = {
  encrypt: async (text) => flip(Buffer.from(text)),
  decrypt: async (sealed) => Buffer.from(flip(sealed)).toString(),
};

async function profile() {
  const root = await mkdtemp(join(tmpdir(), 'orvanta-details-'));
  onTestFinished(() => rm(root, { recursive: true, force: true }));
  const file = (name: string) => join(root, 'data', name);
  return { root, file };
}

// Some rows are near misses: 4111 1111 1111 1112 fails the card checksum by its last digit, while
// sixteen zeros would pass it and need a refusal of their own. 2024 is a leap year, yet February
// ends on the 29th.
test.each([
  [{ shoeSize: '43' }, 'Invalid personal details.'],
  [{ name: 'a\u0000b' }, 'Check full name.'],
  [{ name: 'x'.repeat(1_001) }, 'Check full name.'],
  [{ email: 'ada@example' }, 'Enter a valid email address.'],
  [{ website: 'example.com' }, 'Enter a complete website URL.'],
  [{ website: 'http://example.com' }, 'Use an HTTPS URL for website.'],
  [{ linkedin: 'https://linkedin.com.example.com/in/ada' }, 'Enter your LinkedIn profile URL.'],
  [{ cardNumber: '4111 1111 1111 1112' }, 'Enter a valid card number.'],
  [{ cardNumber: '0000 0000 0000 0000' }, 'Enter a valid card number.'],
  [{ cardSecurityCode: '123' }, 'Save a valid card number with its three- or four-digit security code.'],
  [{ cardExpiry: '13/2030' }, 'Use MM/YYYY for card expiration.'],
  [{ birthDate: '2024-02-30' }, 'Use YYYY-MM-DD for date of birth.'],
])('%j is refused', (details, message) => {
  expect(() => validatePersonalDetails(details)).toThrow(message);
});

/**
 * Goes through the validator, so later tests compare with its normal form: the card number loses
 * its dash and spaces, and month 3 with year 2030 is offered as 03/2030.
 */
const saved = validatePersonalDetails({
  givenName: 'Ada',
  familyName: 'Lovelace',
  email: 'ada@example.com',
  phone: '5551234',
  addressLine1: '1 High Street',
  addressLine2: 'Flat 2',
  website: 'https://example.com/ada',
  cardNumber: '4111-1111 1111 1111',
  cardSecurityCode: '123',
  cardExpiryMonth: '3',
  cardExpiryYear: '2030',
  birthDate: '2024-02-29',
});

// With an empty `autocomplete` or `on`, the input type decides. A stated purpose that has nothing
// to offer gives an empty list, not everything.
test.each([
  ['text', 'shipping street-address', ['1 High Street\nFlat 2']],
  ['text', 'email', ['ada@example.com']],
  ['email', '', ['ada@example.com']],
  ['tel', 'on', ['5551234']],
  ['text', 'section-a url', ['https://example.com/ada']],
  ['text', 'cc-csc', ['123']],
  ['text', 'cc-additional-name', []],
  ['text', 'cc-number webauthn', ['4111111111111111']],
  ['month', '', ['03/2030']],
  ['date', '', ['2024-02-29']],
  ['text', 'username', []],
  ['password', '', []],
])('a %s field for "%s" is offered %j', (type, autocomplete, values) => {
  expect(personalDetailSuggestions(saved, { type, autocomplete }).map(({ value }) => value)).toEqual(values);
});

test('a field without a purpose is offered everything but the security code', () => {
  // Only the given and family names were saved, so the `name` offered here is put together from
  // them.
  const keys = personalDetailSuggestions(saved, {}).map(({ key }) => key);
  expect(keys).toEqual(expect.arrayContaining(['name', 'cardNumber', 'birthDate']));
  expect(keys).not.toContain('cardSecurityCode');
});

test('secrets lie sealed in the file, and nothing is written without the means to seal them', async () => {
  const { root, file } = await profile();
  const store = createPersonalDetailsStore(root, sealing);
  // Neither write waits for the other; the one called last has to win.
  await Promise.all([store.write({ name: 'Overtaken' }), store.write(saved)]);
  expect(await store.read()).toEqual(saved);
  const written = await readFile(file('personal-details.json'), 'utf8');
  expect(written).toContain('Lovelace');
  expect(written).not.toContain(saved.cardNumber);

  const locked = createPersonalDetailsStore(root);
  // The refusal must come before the file is touched: the sealing store still reads everything
  // afterwards.
  await expect(locked.write(saved)).rejects.toThrow('Enable secure storage before saving payment');
  await expect(locked.read()).rejects.toThrow('Unlock secure storage to access');
  expect(await store.read()).toEqual(saved);
  // Empty details hold nothing to seal, so they can be written without sealing, even over sealed
  // ones.
  await locked.write({});
  expect(await locked.read()).toEqual(personalDetailsOf(() => ''));
  expect(await readdir(join(root, 'data'))).toEqual(['personal-details.json']);

  // As the first version wrote it, and as nobody may have written it.
  await writeFile(file('personal-details.json'), JSON.stringify({ version: 1, values: saved }));
  // Version 1 held its values in plain text, so no sealing is needed to read them.
  expect(await locked.read()).toEqual(saved);
  await writeFile(file('personal-details.json'), JSON.stringify({ version: 2, values: saved }));
  await expect(store.read()).rejects.toThrow('Invalid saved autofill format.');
});

const owner: FieldOwner = {
  topOrigin: 'https://jobs.example',
  origin: 'https://jobs.example',
  frameUrl: 'https://jobs.example/apply?step=1',
};
const DAY = 24 * 60 * 60 * 1_000;

test('a typed address is offered in the same field again, for 90 days', async () => {
  const { root, file } = await profile();
  let now = 1_000 * DAY;
  const history = createFormUrlHistory(root, { sealing, now: () => now });
  const field = { type: 'text', autocomplete: 'on', fieldKey: 'portfolio' };
  const offered = async (of = owner, more = {}) =>
    (await history.suggestions(of, { ...field, ...more })).map(({ value }) => value);
  const type = (value: string, more = {}) => history.remember(owner, { ...field, ...more, value });

  // In turn: a query, a fragment, a login, no encryption, no address at all.
  for (const value of [
    'https://ada.example/?token=1',
    'https://ada.example/#me',
    'https://ada:pw@ada.example/',
    'http://ada.example/',
    'Ada',
  ])
    expect(await type(value)).toBe(false);
  expect(await type('https://ada.example', { autocomplete: 'email' })).toBe(false);
  expect(await type('https://old.example')).toBe(true);
  // Same field, so this replaces the row of old.example. The value is trimmed and gains its
  // closing slash.
  expect(await type(' https://ada.example ')).toBe(true);
  expect(await history.remember(owner, { ...field, value: 'https://late.example' }, () => false)).toBe(false);

  expect(await offered()).toEqual(['https://ada.example/']);
  // Only the path of the frame's address enters the key, so another query finds the same row.
  expect(await offered({ ...owner, frameUrl: 'https://jobs.example/apply?step=2' })).toHaveLength(1);
  expect(await offered({ ...owner, frameUrl: 'https://jobs.example/other' })).toEqual([]);
  expect(await offered({ ...owner, topOrigin: 'https://elsewhere.example' })).toEqual([]);
  expect(await offered(owner, { fieldKey: 'blog' })).toEqual([]);
  expect(await readFile(file('form-url-history.json'), 'utf8')).not.toContain('ada.example');

  // A row counts while its age is under 90 days: one millisecond before it is offered, at exactly
  // 90 days it isn't.
  now += 90 * DAY - 1;
  expect(await offered()).toHaveLength(1);
  now += 1;
  expect(await offered()).toEqual([]);
  // Clearing only removes the file, so it works without sealing.
  await createFormUrlHistory(root, {}).clear();
  expect(await readdir(join(root, 'data'))).toEqual([]);
});
