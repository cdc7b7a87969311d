import { isFilledText, isIntegerWithin, isOneOf, isRecord, type JsonRecord } from './checks.ts';

/** Tells whether a value has a certain form. A member that is missing counts as undefined. */
export type Shape = (value: unknown) => boolean;

export const anything: Shape = () => true;

export const flag: Shape = (value) => typeof value === 'boolean';

export function text(longest = Number.POSITIVE_INFINITY, shortest = 0): Shape {
  return (value) => typeof value === 'string' && value.length >= shortest && value.length <= longest;
}

/** A text that is more than white space. */
export function filledText(longest?: number): Shape {
  return (value) => isFilledText(value, longest);
}

export function whole(highest = Number.MAX_SAFE_INTEGER, lowest = 0): Shape {
  return (value) => isIntegerWithin(value, lowest, highest);
}

export function oneOf(...choices: readonly unknown[]): Shape {
  return (value) => isOneOf(value, choices);
}

export function list(item: Shape, longest = Number.POSITIVE_INFINITY, shortest = 0): Shape {
  return (value) =>
    Array.isArray(value) && value.length >= shortest && value.length <= longest && value.every(item);
}

/** A record with these members and no others. */
export function record(members: Readonly<Record<string, Shape>>): Shape {
  const has = having(members);
  return (value) =>
    has(value) && Object.keys(value as JsonRecord).every((key) => Object.hasOwn(members, key));
}

/** A record with these members, and any others. */
export function having(members: Readonly<Record<string, Shape>>): Shape {
  const shapes = Object.entries(members);
  return (value) => isRecord(value) && shapes.every(([key, shape]) => shape(value[key]));
}

export function optional(shape: Shape): Shape {
  return (value) => value === undefined || shape(value);
}

export function nullable(shape: Shape): Shape {
  return (value) => value === undefined || value === null || shape(value);
}

export function both(first: Shape, second: Shape): Shape {
  return (value) => first(value) && second(value);
}

export function either(first: Shape, second: Shape): Shape {
  return (value) => first(value) || second(value);
}

/** A list of records in which no two have the same `key`; records without it don't count. */
export function distinct(key: string, items: Shape): Shape {
  return both(items, (value) => {
    const keys = (value as JsonRecord[]).map((item) => item[key]).filter((id) => id !== undefined);
    return new Set(keys).size === keys.length;
  });
}

/** Data whose compact JSON text isn't longer than this. */
export function jsonWithin(longest: number): Shape {
  return (value) => JSON.stringify(value).length <= longest;
}
