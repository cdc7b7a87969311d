// What Home's stores have in common.
import { randomInt } from 'node:crypto';
import { join } from 'node:path';

import { sha256 } from '#common/sha256.ts';
import {
  readVersionedStore,
  updateVersionedStore,
  type VersionedStoreOptions,
} from '#common/storage/versioned-store.ts';
import { textOf } from '#shared/checks.ts';
import { invalidRequest } from '../runtime/request-errors.ts';

/** A record while a change works on it. */
export type Draft<Value> = Value extends object
  ? { -readonly [Key in keyof Value]: Draft<Value[Key]> }
  : Value;

/** A versioned file in the profile's data folder. */
export function openStore<Document extends object>(
  rootDir: string,
  name: string,
  options: VersionedStoreOptions<Document>,
) {
  const file = join(rootDir, 'data', name);
  return {
    file,
    read: (): Promise<Document> => readVersionedStore(file, options),
    /** Lets `edit` change the document in place and gives what it returns. When it throws, nothing is written. */
    async change<Result>(edit: (document: Document) => Result): Promise<Result> {
      let result!: Result;
      await updateVersionedStore(file, options, (document) => {
        result = edit(document);
        return document;
      });
      return result;
    },
  };
}

export function refuse(message: string): never {
  throw invalidRequest(message);
}

export const now = () => new Date().toISOString();

export const trimmed = (value: unknown, longest?: number) => textOf(value).trim().slice(0, longest);

export const storedTime = (value: unknown) => (typeof value === 'string' && value ? value : undefined);

/** The prefix, the time and some random characters. */
export function timedId(prefix: string, randomLength: number): string {
  const random = randomInt(36 ** randomLength).toString(36);
  return `${prefix}-${Date.now().toString(36)}-${random.padStart(randomLength, '0')}`;
}

/** An id that is the same whenever it is made from the same text. */
export function derivedId(prefix: string, text: string): string {
  return `${prefix}-${sha256(text).slice(0, 20)}`;
}

/** The first item of each key. */
export function firstOfEach<Item>(items: readonly Item[], keyOf: (item: Item) => string): Item[] {
  return Array.from(Map.groupBy(items, keyOf).values(), ([first]) => first!);
}

/** Takes an item out of a list and gives it. */
export function takeOut<Item>(items: Item[], item: Item): Item {
  items.splice(items.indexOf(item), 1);
  return item;
}
