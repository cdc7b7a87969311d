// What counts as a secret in a record: a member with a secret's name, and what is to stand in a field of such a name.
import { isRecord, type JsonRecord, textOf } from '../checks.ts';
import { MASK, maskTypedSecrets } from './typed-secrets.ts';

const SECRET_MEMBER =
  /^(?:\w*pass(?:word|code|phrase)|passwd|pwd|api_?key|(?:access|refresh|id|auth|api)_?token|client_?secret|cvc|cvv|pin|otp|iban|authorization|cookie)$/i;
const SECRET_FIELD =
  /pass(?:word|wort|code|phrase)|kennwort|api.?key|security.?code|(?:^|[^a-z])(?:pin|cvc|cvv|tan|otp)(?:[^a-z]|$)/i;
const FIELD_NAMES = ['label', 'name', 'placeholder', 'field', 'selector', 'element'];

/** Whether the text in this member of a record is a secret, whatever it looks like. */
export function isSecretMember(record: JsonRecord, member: string): boolean {
  const value = record[member];
  if (typeof value !== 'string' || value === '') return false;
  if (SECRET_MEMBER.test(member)) return true;
  return (
    (member === 'value' || member === 'text') &&
    FIELD_NAMES.some((name) => SECRET_FIELD.test(textOf(record[name])))
  );
}

/** A copy of any data without the secrets in it, for logs, exports and whoever else needs none. */
export function withoutSecrets<Value>(value: Value): Value;
export function withoutSecrets(value: unknown): unknown {
  if (typeof value === 'string') return maskTypedSecrets(value);
  if (Array.isArray(value)) return value.map((item) => withoutSecrets(item));
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => [
      name,
      isSecretMember(value, name) ? MASK : withoutSecrets(member),
    ]),
  );
}
