import { expect, test } from 'vitest';

import { secretsGiven, withCodesAsTexts } from './given-secrets.ts';

const KEY = 'kX3v9Qm27LpTz8RaWb5N';

/** What an app answers to "create_api_key". The secret stands between braces. */
test.each([
  `Created key "build-2": {${KEY}}`,
  `The key has been created: {${KEY}}`,
  `Key rotated. New value: {ab/cd12+Ef34Gh56==}. It is valid until 2027-01-01T10:00:00Z.`,
  `Token 'ci' (id key_8f3k2, expires 2026-12-01):\n{${KEY}}`,
  `Generated {${KEY}} for build-2`,
  `build → {sk-tulip-river}`,
  `Done! \`{QmLpTzRaWbNkXvQmLpTz}\``,
  `| Name | Key |\n|---|---|\n| build-2 | {${KEY}} |`,
  'Stored as S3_KEY_2, see https://shop.example/keys/8f3k2 or ask ada42@shop.example.',
])('of %j only the new key is a secret', (marked) => {
  const secret = /\{(.+)\}/.exec(marked)?.[1];
  const answer = marked.replace(/[{}]/g, '');
  expect(secretsGiven('create_api_key', { name: 'build-2' }, answer)).toEqual(secret ? [secret] : []);
});

test.each([
  ['keys.create', { id: 'key_8f3k2', name: 'build-7', value: KEY }, [KEY]],
  ['rotateAPIKey', { key: { id: 'k1b2c3', raw: KEY }, created_at: '2026-10-01T10:00:00Z' }, [KEY]],
  ['tokens_create', { content: [{ type: 'text', text: `{"result":"${KEY}"}` }] }, [KEY]],
  ['get_secret', { value: KEY }, [KEY]],
  ['reset_password', 'ada can now log in with Blau(Wal7.', ['Blau(Wal7']],
  ['reset_password', 'Use 482913 from now on.', ['482913']],
  ['create_door_code', { value: '4471', room: '1204', valid_until: '2027' }, ['4471']],
  ['list_secrets', ['db-backup-login', 'mail-api-login'], []],
  // These have other keys, tokens and pins.
  ['get_key', { value: KEY }, []],
  ['create_key_result', KEY, []],
  ['count_tokens', KEY, []],
  ['create_pin', KEY, []],
  ['search_notes', KEY, []],
])('%s answers %j: %j is secret', (tool, answer, secrets) => {
  expect(secretsGiven(tool, { user: 'ada' }, answer)).toEqual(secrets);
});

test('codes come as texts, and all other numbers as they are', () => {
  const codes = { door_code: 4471, pin: 8842, key: 4711, zip_code: 10115, building: 4410, value: 9035 };
  const texts = { ...codes, door_code: '4471', pin: '8842', value: '9035' };
  const answer = (data: object) => ({ content: [{ type: 'text', text: JSON.stringify(data) }], data });
  expect(withCodesAsTexts(answer(codes), ['9035'])).toEqual(answer(texts));
});
