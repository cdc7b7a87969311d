import { isFilledText, isIntegerWithin, isOneOf, isRecord, type JsonRecord } from './checks.ts';

declare const shaped: unique symbol;

/** Tells whether a value has a certain form. A member that is missing counts as undefined. */
export type Shape<Value = unknown> = ((value: unknown) => boolean) & { readonly [shaped]?: [Value] };

/** The type of what has this form. */
export type Shaped<Of> = Of extends { readonly [shaped]?: [infer Value] } ? Value : unknown;

export type ShapedRecord<Members> = {
  readonly [Name in keyof Members as undefined extends Shaped<Members[Name]> ? never : Name]: Shaped<
    Members[Name]
  >;
} & {
  readonly [Name in keyof Members as undefined extends Shaped<Members[Name]> ? Name : never]?: Shaped<
    Members[Name]
  >;
};

type Members = Readonly<Record<string, Shape>>;

export const anything: Shape = () => true;

export const flag: Shape<boolean> = (value) => typeof value === 'boolean';

export function text(longest = Number.POSITIVE_INFINITY, shortest = 0): Shape<string> {
  return (value) => typeof value === 'string' && value.length >= shortest && value.length <= longest;
}

/** A text that is more than white space. */
export function filledText(longest?: number): Shape<string> {
  return (value) => isFilledText(value, longest);
}

export function whole(highest = Number.MAX_SAFE_INTEGER, lowest = 0): Shape<number> {
  return (value) => isIntegerWithin(value, lowest, highest);
}

export function oneOf<const Choice>(...choices: readonly Choice[]): Shape<Choice> {
  return (value) => isOneOf(value, choices);
}

export function list<Item>(
  item: Shape<Item>,
  longest = Number.POSITIVE_INFINITY,
  shortest = 0,
): Shape<readonly Item[]> {
  return (value) =>
    Array.isArray(value) && value.length >= shortest && value.length <= longest && value.every(item);
}

/** A record with these members and no others. */
export function record<const Of extends Members>(members: Of): Shape<ShapedRecord<Of>> {
  const has = having(members);
  return (value) =>
    has(value) && Object.keys(value as JsonRecord).every((key) => Object.hasOwn(members, key));
}

/** A record with these members, and any others. */
export function having<const Of extends Members>(members: Of): Shape<ShapedRecord<Of> & JsonRecord> {
  const shapes = Object.entries(members);
  return (value) => isRecord(value) && shapes.every(([key, shape]) => shape(value[key]));
}

export function optional<Value>(shape: Shape<Value>): Shape<Value | undefined> {
  return (value) => value === undefined || shape(value);
}

export function nullable<Value>(shape: Shape<Value>): Shape<Value | null | undefined> {
  return (value) => value === undefined || value === null || shape(value);
}

/** What has the first form, and passes a check that may count on that. */
export function both<Value>(first: Shape<Value>, second: (value: NoInfer<Value>) => boolean): Shape<Value> {
  return (value) => first(value) && second(value as Value);
}

export function either<One, Other>(first: Shape<One>, second: Shape<Other>): Shape<One | Other> {
  return (value) => first(value) || second(value);
}

/** A list of records in which no two have the same `key`; records without it don't count. */
export function distinct<Value>(key: string, items: Shape<Value>): Shape<Value> {
  return both(items, (value) => {
    const keys = (value as JsonRecord[]).map((item) => item[key]).filter((id) => id !== undefined);
    return new Set(keys).size === keys.length;
  });
}

/** Data whose compact JSON text isn't longer than this. */
export function jsonWithin(longest: number): Shape {
  return (value) => JSON.stringify(value).length <= longest;
}
