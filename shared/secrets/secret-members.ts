// What counts as a secret in a record: a member with a secret's name, and what is to stand in a field of such a name.

import { isSecretFieldName } from '../browser/sensitive-fields.ts';
import { isOneOf, isRecord, type JsonRecord, textOf } from '../checks.ts';
import { WRITING_REWRITE_ACTIONS } from '../writing/rewrite-vocabulary.ts';
import { MASK, maskMessage, maskText } from './typed-secrets.ts';

const SECRET_MEMBER =
  /^(?:(?:\w*pass(?:word|code|phrase)|api_?key|(?:access|refresh|id|auth|api)_?token|client_?secret|(?:recovery|backup)_?code)s?|passwd|pwd|cvc|cvv|pin|otp|iban|authorization|cookie)$/i;
const FIELD_NAMES = ['label', 'name', 'placeholder', 'field', 'selector', 'element'];

/** Whether what stands in this member of a record is a secret, whatever it looks like. */
export function isSecretMember(record: JsonRecord, member: string): boolean {
  const value = record[member];
  const isTold = typeof value === 'number' ? value > 99 : typeof value === 'string' && value !== '';
  if (!isTold && !(Array.isArray(value) && value.some((item) => typeof item === 'string'))) return false;
  if (SECRET_MEMBER.test(member)) return true;
  return (
    (member === 'value' || member === 'text') &&
    FIELD_NAMES.some((name) => isSecretFieldName(textOf(record[name])))
  );
}

/**
 * Whether this member of a record has what the person wrote to the agent themselves. A result has its answer in `message`.
 */
export function isOwnWords(record: JsonRecord, member: string): boolean {
  if (record.role === 'user') return member === 'text' || member === 'content';
  // What is to be rewritten, and what stands in a field of a page.
  if (member === 'text') return isOneOf(record.action, WRITING_REWRITE_ACTIONS);
  if (member === 'value') return isOneOf(record.role ?? record.tag, ['input', 'textarea', 'textbox']);
  if (member === 'message') return !('ok' in record);
  // A task is called what it was asked for, a to-do what it is to bring.
  if (member === 'title') return 'command' in record || 'notes' in record;
  return /^(?:facts|notes|command|(?:user|original)?request|(?:original)?query|goal|instructions?|boundaries)$/i.test(
    member,
  );
}

/** A copy of any data without the secrets in it, for logs, exports and whoever else needs none. */
export function withoutSecrets<Value>(value: Value, isOwn?: boolean): Value;
export function withoutSecrets(value: unknown, isOwn = false): unknown {
  if (typeof value === 'string') return isOwn ? maskMessage(value) : maskText(value);
  if (Array.isArray(value)) return value.map((item) => withoutSecrets(item));
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => [
      name,
      isSecretMember(value, name) ? MASK : withoutSecrets(member, isOwnWords(value, name)),
    ]),
  );
}
