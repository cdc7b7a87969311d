// The arguments that a planner wrote for a tool: bounded, checked against the tool's schema, and fit to show.
import type { Options, ValidateFunction } from 'ajv';

import { canonicalJson, sortedNames } from '#shared/canonical-json.ts';
import { isRecord, type JsonRecord, membersOf, textOf } from '#shared/checks.ts';
import { withOffsetOfItsDay } from '#shared/local-time.ts';
import { TOKEN_PARAMETER } from '#shared/secrets/secret-names.ts';
import { MASK } from '#shared/secrets/typed-secrets.ts';
import { notedSecrets } from '../../../turns/redaction/noted-secrets.ts';

export const MAX_ARGUMENT_BYTES = 65_536;
export const UNSAFE_KEYS: readonly string[] = ['__proto__', 'prototype', 'constructor'];

/** Names of fields that hold secrets. A secretary is none, and neither is the next page of a list. */
const SENSITIVE_FIELD = new RegExp(
  `authorization|cookie|password|secret(?!ar)|${TOKEN_PARAMETER}|api[_-]?key`,
  'i',
);
/** Names of a count, such as `max_tokens`, as long as it is a number. */
const COUNT = /tokens|token[_-]?(count|limit)/i;
const MOST_COMPILED_SCHEMAS = 200;

/** A copy that holds only JSON. Null when it is too large or could change a prototype. */
export function safeArguments(value: unknown): JsonRecord | null {
  if (!isRecord(value)) return {};
  const text = JSON.stringify(value);
  if (Buffer.byteLength(text) > MAX_ARGUMENT_BYTES) return null;
  const copy = JSON.parse(text);
  return hasUnsafeObjectKey(copy) ? null : copy;
}

/** Arguments whose times are on the clock here. What stands in `known` was said or read, and stays as it is. */
export function withLocalTimes<Value>(value: Value, known: string): Value {
  return JSON.parse(JSON.stringify(value), (_, member) =>
    typeof member === 'string' && !known.includes(member) ? withOffsetOfItsDay(member) : member,
  );
}

function hasUnsafeObjectKey(value: unknown): boolean {
  return Object.entries(typeof value === 'object' ? (value ?? {}) : {}).some(
    ([key, member]) => UNSAFE_KEYS.includes(key) || hasUnsafeObjectKey(member),
  );
}

/** The key of a call. The same call has the same, in whatever order its arguments were written. */
export function providerCallKey(call: Call): string {
  return `${call.tool}\0${canonicalJson(call.arguments, sortedNames)}`;
}

interface Call {
  readonly tool: string;
  readonly arguments: unknown;
}

/**
 * Whether a call would only make an approved change again. Small models give it once more with a capital letter, a
 * full stop at its end, or without something that it had.
 */
export function repeatsChange(call: Call, earlier: Call & { readonly approval?: unknown }): boolean {
  return (
    Boolean(earlier.approval) &&
    call.tool === earlier.tool &&
    saysNothingNew(call.arguments, earlier.arguments)
  );
}

function saysNothingNew(now: unknown, before: unknown): boolean {
  if (isRecord(now) && isRecord(before)) {
    const names = Object.keys(now);
    const isPart = names.length > 0 || Object.keys(before).length === 0;
    return isPart && names.every((name) => saysNothingNew(now[name], before[name]));
  }
  const plain = (value: unknown) =>
    canonicalJson(value, sortedNames)
      ?.toLowerCase()
      .replace(/"\s+|[\s.]+"/g, '"');
  return plain(now) === plain(before);
}

export function redactSensitiveFields(value: unknown, maskOf = (_secret: unknown) => MASK): unknown {
  if (Array.isArray(value)) return value.map((item) => redactSensitiveFields(item, maskOf));
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [
      key,
      isSensitive(key, member) ? maskOf(member) : redactSensitiveFields(member, maskOf),
    ]),
  );
}

/** A mask that tells whoever approves a long secret from another one, and nobody else what it is. */
export function tellingMask(secret: unknown): string {
  const isLong = typeof secret === 'string' && secret.length >= 10;
  return isLong ? `${MASK}, ending in “${secret.slice(-3)}”` : MASK;
}

/** Whether an argument may hold a secret. A yes or no, such as `password_protected`, gives none away. */
function isSensitive(key: string, member: unknown): boolean {
  if (typeof member === 'boolean' || (typeof member === 'number' && COUNT.test(key))) return false;
  return SENSITIVE_FIELD.test(key);
}

export interface ArgumentCheck {
  /** What is wrong with them, told to the planner. */
  readonly error?: string;
  /** The schema cannot be compiled, so the provider is their only judge. */
  readonly unchecked?: true;
}

export async function checkProviderArguments(schema: JsonRecord, args: JsonRecord): Promise<ArgumentCheck> {
  const validate = await validatorFor(schema);
  if (!validate) return { unchecked: true };
  const numbers = digitsForNumbers(validate, args);
  const errors = (validate.errors ?? []).filter(({ instancePath }) => !numbers.has(instancePath));
  if (errors.length === 0) return {};
  const faults = errors
    .slice(0, 5)
    .map(({ instancePath, message }) => `${instancePath || 'arguments'} ${message ?? 'is invalid'}`);
  return { error: faults.join('; ') || 'arguments are invalid' };
}

/** Keywords with which a schema may take members that its `properties` don't name. */
const OPENS = [
  '$ref',
  'additionalProperties',
  'allOf',
  'anyOf',
  'dependentSchemas',
  'else',
  'if',
  'oneOf',
  'patternProperties',
  'then',
  'unevaluatedProperties',
];

/**
 * The arguments without those that the tool doesn't have, and what is told of these to the planner. Most schemas allow
 * them, and most servers drop them without a word, after the person has approved "Due: Friday".
 */
export function declaredArguments(
  schema: JsonRecord,
  args: JsonRecord,
): { readonly declared: JsonRecord; readonly error?: string } {
  const faults: string[] = [];
  const declared = membersOf(withDeclared(schema, args, '', faults));
  return faults.length > 0 ? { declared, error: faults.slice(0, 5).join('; ') } : { declared };
}

function withDeclared(schema: JsonRecord, value: unknown, path: string, faults: string[]): unknown {
  if (Array.isArray(value)) {
    return value.map((item, at) => withDeclared(membersOf(schema.items), item, `${path}/${at}`, faults));
  }
  const properties = membersOf(schema.properties);
  // An empty list of them stands also for a schema that was too long to keep.
  if (!isRecord(value) || Object.keys(properties).length === 0) return value;
  const isOpen = OPENS.some((name) => (schema[name] ?? false) !== false);
  const members = Object.entries(value).flatMap(([name, member]) => {
    const isDeclared = Object.hasOwn(properties, name);
    if (isDeclared || isOpen) {
      return [[name, withDeclared(membersOf(properties[name]), member, `${path}/${name}`, faults)]];
    }
    faults.push(
      `${path}/${name} does not exist: ${path || 'the tool'} takes ${Object.keys(properties).join(', ')}`,
    );
    return [];
  });
  return Object.fromEntries(members);
}

/**
 * The arguments as they are sent. Ids that JavaScript would round are kept as their digits. Where the tool
 * wants a number, they are sent as one.
 */
export async function argumentsToSend(schema: JsonRecord, args: JsonRecord): Promise<JsonRecord> {
  const validate = await validatorFor(schema);
  const numbers = validate && digitsForNumbers(validate, args);
  return numbers?.size ? membersOf(withNumbers(args, numbers, '')) : args;
}

/**
 * The paths of those digits that stand for a number: a large one, or a code, for which the planner knows only a stand-in.
 */
function digitsForNumbers(validate: ValidateFunction, args: JsonRecord): ReadonlySet<string> {
  const errors = validate(args) ? [] : (validate.errors ?? []);
  return new Set(
    errors
      .filter(
        ({ keyword, params, data }) =>
          keyword === 'type' &&
          /integer|number/.test(String(params.type)) &&
          /^-?[1-9]\d*$/.test(textOf(data)) &&
          (!Number.isSafeInteger(Number(data)) || notedSecrets().includes(textOf(data))),
      )
      .map(({ instancePath }) => instancePath),
  );
}

function withNumbers(value: unknown, numbers: ReadonlySet<string>, path: string): unknown {
  if (numbers.has(path)) return JSON.rawJSON(textOf(value));
  if (Array.isArray(value)) return value.map((item, index) => withNumbers(item, numbers, `${path}/${index}`));
  if (!isRecord(value)) return value;
  const pathOf = (name: string) => `${path}/${name.replaceAll('~', '~0').replaceAll('/', '~1')}`;
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => [name, withNumbers(member, numbers, pathOf(name))]),
  );
}

const validators = new Map<string, ValidateFunction | null>();

async function validatorFor(schema: JsonRecord): Promise<ValidateFunction | null> {
  const key = JSON.stringify(schema);
  if (!validators.has(key)) {
    const validate = await compile(schema);
    if (validators.size >= MOST_COMPILED_SCHEMAS) validators.clear();
    validators.set(key, validate);
  }
  return validators.get(key) ?? null;
}

/**
 * Makes a schema's check. Servers write draft 7 or 2020-12, and often don't say which, or name the wrong one.
 */
async function compile({ $schema, $async: _, ...schema }: JsonRecord): Promise<ValidateFunction | null> {
  const [{ Ajv }, { Ajv2020 }] = await Promise.all([import('ajv'), import('ajv/dist/2020.js')]);
  const options: Options = {
    strict: false,
    validateFormats: false,
    allErrors: true,
    verbose: true,
    logger: false,
    // 19.99 is a multiple of 0.01, though the division leaves a remainder.
    multipleOfPrecision: 6,
  };
  const drafts = textOf($schema).includes('draft-0') ? [Ajv, Ajv2020] : [Ajv2020, Ajv];
  // Many a pattern, such as "\\d\\-\\d", is one only by the older rules.
  for (const unicodeRegExp of [true, false]) {
    for (const Draft of drafts) {
      try {
        // One of its own, so that no server's `$id` meets another's.
        return new Draft({ ...options, unicodeRegExp }).compile(schema);
      } catch {}
    }
  }
  return null;
}
