/** What the validators of records that came from elsewhere ask again and again. */

export type JsonRecord = Record<string, unknown>;

/**
 * Whether a value is a record, and no list. What has a type keeps the names that it knows; `isRecord<unknown>` is for a
 * record that may hold more.
 */
export function isRecord<Value>(value: Value): value is Value & RecordIn<Value> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

declare const form: unique symbol;

/**
 * A record or list from outside that should have this form. Nobody has checked it, so only `membersOf` and `listOf` look
 * into it. They know the names of its members, and nothing of what those hold.
 */
export interface Unread<Form> {
  readonly [form]: Form;
}

export type UnreadMembers<Form> = {
  readonly [Name in Form extends unknown ? keyof Form : never]?: UnreadValue<MemberOf<Form, Name>>;
};

type MemberOf<Form, Name> = Form extends unknown ? (Name extends keyof Form ? Form[Name] : never) : never;

type UnreadValue<Value> = unknown extends Value
  ? unknown
  : NonNullable<Value> extends readonly (infer Item)[]
    ? unknown extends UnreadValue<Item>
      ? unknown
      : Unread<NonNullable<Value>> | undefined
    : NonNullable<Value> extends object
      ? string extends keyof NonNullable<Value>
        ? unknown
        : Unread<NonNullable<Value>> | undefined
      : unknown;

/**
 * The members of a record, and none of anything else, so that a missing record fails by its missing members. They have the
 * names that its type knows; `membersOf<unknown>` is for a record that may hold more.
 */
export function membersOf<Value>(value: Value): MembersIn<Value> {
  return (isRecord(value) ? value : {}) as MembersIn<Value>;
}

/** The entries of a list, and none of anything else. They have the type that the list has, if it has one. */
export function listOf<Value>(value: Value): ItemsIn<Value>[] {
  return Array.isArray(value) ? value : [];
}

// One signature each: of several, `map(membersOf)` would take the last, which knows no names.
type MembersIn<Value> = unknown extends Value
  ? JsonRecord
  : [Value] extends [Unread<infer Form> | null | undefined]
    ? unknown extends Form
      ? JsonRecord
      : UnreadMembers<Form>
    : string extends NamesIn<Value>
      ? JsonRecord
      : [NamesIn<Value>] extends [never]
        ? JsonRecord
        : { readonly [Name in NamesIn<Value>]?: unknown };

type RecordIn<Value> = unknown extends Value
  ? JsonRecord
  : [NamesIn<Value>] extends [never]
    ? JsonRecord
    : object;

/** The names of all members that any of several types has. */
export type NamesIn<Value> = Value extends object ? keyof Value : never;

type ItemsIn<Value> = unknown extends Value
  ? unknown
  : [Value] extends [Unread<readonly (infer Item)[]> | null | undefined]
    ? UnreadValue<Item>
    : [Value] extends [readonly (infer Item)[] | null | undefined]
      ? Item
      : unknown;

/** What was written, as text; what is missing is the empty text. */
export function textOf(value: unknown): string {
  return String(value ?? '');
}

/** The value if it is a text, and the empty text for anything else. */
export function onlyText(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

export function isIntegerWithin(value: unknown, lowest: number, highest: number): value is number {
  return Number.isInteger(value) && Number(value) >= lowest && Number(value) <= highest;
}

export function integerWithin(value: unknown, lowest: number, highest: number, message: string): number {
  if (!isIntegerWithin(value, lowest, highest)) throw new Error(message);
  return value;
}

export function isNumberWithin(value: unknown, lowest: number, highest: number): value is number {
  return typeof value === 'number' && value >= lowest && value <= highest;
}

/** A text that is more than white space. */
export function isFilledText(value: unknown, longest = Number.POSITIVE_INFINITY): value is string {
  return typeof value === 'string' && value.trim() !== '' && value.length <= longest;
}

export function matches(value: unknown, pattern: RegExp): value is string {
  return typeof value === 'string' && pattern.test(value);
}

/** Whether a text is an id as `randomUUID` makes them. */
export function isRandomUuid(text: string): boolean {
  return /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/.test(text);
}

export function isOneOf<Value, const Choice extends Value>(
  value: Value,
  choices: readonly Choice[],
): value is Choice {
  return (choices as readonly unknown[]).includes(value);
}

export function hasRepeats(values: readonly unknown[]): boolean {
  return new Set(values).size !== values.length;
}

/** One number for each field of a table of ceilings. */
export type LimitsOf<Ceilings> = { readonly [Field in keyof Ceilings]: number };

/** Reads the limits of a record: for each field of the table a whole number from 1 to its ceiling. */
export function limitsWithin<Ceilings extends Readonly<Record<string, number>>>(
  ceilings: Ceilings,
  value: unknown,
  message: string,
): LimitsOf<Ceilings> {
  const members = membersOf(value);
  const read = Object.entries(ceilings).map(([field, ceiling]) => [
    field,
    integerWithin(members[field], 1, ceiling, message),
  ]);
  return Object.fromEntries(read) as LimitsOf<Ceilings>;
}

/** The named members that a record has of its own, whatever they hold. */
export function pick<Value extends object, Field extends keyof Value & string>(
  record: Value,
  fields: readonly Field[],
): Partial<Pick<Value, Field>> {
  const own = fields.filter((field) => Object.hasOwn(record, field)).map((field) => [field, record[field]]);
  return Object.fromEntries(own) as Partial<Pick<Value, Field>>;
}

/** The record without members that are undefined, so that what was left out stays out. */
export function withoutAbsent<Members extends object>(record: Members): Members {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as Members;
}

/**
 * All members of a type, also those that a record may lack. What is read back from a store member by member has to
 * satisfy it, or one that is added later would be gone after the next start.
 */
export type EveryMember<Value> = { [Name in keyof Required<Value>]: Value[Name] };
