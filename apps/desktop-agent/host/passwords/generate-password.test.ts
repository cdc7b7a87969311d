import { expect, test } from 'vitest';

import { generatePassword } from './generate-password.ts';

test('a generated password has something of every kind, in no order, and nothing that looks alike', () => {
  const passwords = Array.from({ length: 200 }, generatePassword);
  for (const password of passwords) {
    expect(password).toMatch(/^[A-HJ-NP-Za-km-z2-9!@#$%*_-]{24}$/);
    for (const group of [/[A-Z]/, /[a-z]/, /\d/, /[^A-Za-z\d]/]) expect(password).toMatch(group);
  }
  expect(new Set(passwords).size).toBe(200);
  expect(passwords.every((password) => /^[A-Z][a-z]\d/.test(password))).toBe(false);
});
