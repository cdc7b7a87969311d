import { expect, test } from 'vitest';
import type { WritingFieldMetadata } from '#shared/writing/editor.ts';
import { classifyField } from './field-eligibility.ts';
import { screenTextForSecrets } from './secret-screen.ts';

test.each<[WritingFieldMetadata, string]>([
  [{ tag: ' TEXTAREA ' }, ''],
  [{ tag: 'textarea', autocomplete: 'off' }, ''],
  [{ tag: 'textarea', maxLength: 13 }, ''],
  [{ tag: 'textarea', maxLength: 0 }, ''],
  [{ tag: 'contenteditable', spellcheck: false }, ''],
  [{}, 'unsupported_element'],
  [{ tag: 'input', type: 'password' }, 'sensitive_field'],
  [{ tag: 'input', type: 'hidden' }, 'sensitive_field'],
  [{ tag: 'input', type: 'text' }, 'non_prose_input'],
  [{ tag: 'textarea', autocomplete: 'off email' }, 'declared_data_purpose'],
  [{ tag: 'textarea', maxLength: 12 }, 'short_code_field'],
  [{ tag: 'textarea', spellcheck: false }, 'spellcheck_disabled'],
  [{ tag: 'textarea', singleLine: true }, 'non_prose_input'],
  [{ tag: 'textarea', visible: false }, 'not_editable'],
  [{ tag: 'textarea', readOnly: true }, 'not_editable'],
  [{ tag: 'contenteditable', searchField: true }, 'non_prose_input'],
  [{ tag: 'contenteditable', inputMode: 'email' }, 'non_prose_input'],
  [{ tag: 'contenteditable', hasCredentialSibling: true }, 'credential_form'],
  [{ tag: 'contenteditable', masked: true }, 'sensitive_field'],
])('the field %j is refused with "%s"', (field, reason) => {
  expect(classifyField(field)).toMatchObject({ eligible: reason === '', reason });
});

const key = `-----BEGIN ${'RSA'} PRIVATE KEY-----`;
const fitting = '4111 1111-1111 1111';

test.each([
  [`${key}\nabc\npaid with ${fitting}`, ['private_key', 'card_number']],
  [`-----BEGIN PGP PRIVATE KEY BLOCK-----`, ['private_key']],
  [fitting.replace(/1$/, '2'), []],
  [`${fitting} 123`, ['card_number']],
  ['Order 1234567890123456789012', []],
  [`my key is sk-${'a1'.repeat(8)}, keep it`, ['token']],
  [`(eyJ${'a'.repeat(8)}.eyJ${'b'.repeat(8)}.${'c'.repeat(8)})`, ['token']],
  ['0123456789abcdef0123456789abcdef01234567', ['token']],
  ['abcdefghijklmnopqrstuvwxyzabcdef', []],
  ['0123456789abcdef0123456789abcdef,', []],
  ['Dear Anna, see you at 10:30 on 2026-01-05.', []],
])('finds in %j the secrets %j', (text, kinds) => {
  expect(screenTextForSecrets(text)).toEqual({ sensitive: kinds.length > 0, kinds });
});
