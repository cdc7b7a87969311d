import { canonicalJson, sortedNamesAfterIndices } from '../canonical-json.ts';
import { assertJsonData } from './json-data.ts';
import { createSchemaTest, type JsonSchema, list, oneOf, pattern, record } from './json-schema.ts';

/** What a catalog's author writes. */
export type CatalogSource<List extends string, Entry> = {
  readonly schemaVersion: 1;
} & { readonly [Name in List]: readonly Entry[] };

/** What the service signs and sends. */
export type SignedCatalog<List extends string, Entry> = CatalogSource<List, Entry> & {
  readonly revision: string;
  readonly issuedAt: string;
  readonly expiresAt: string;
};

interface CatalogDefinition<List extends string, Entry> {
  /** The member that holds the entries. */
  readonly list: List;
  readonly most: number;
  readonly entry: JsonSchema;
  /** Of `issuedAt` and `expiresAt`. */
  readonly time: JsonSchema;
  readonly unsupported: string;
  /** What to say when a time can't be read. Without it whoever verifies the signature looks at the times. */
  readonly invalidLifetime?: string;
  /** Throws when the entry breaks a rule that a schema can't tell. */
  readonly requireEntry?: (entry: Entry, isRepeated: boolean) => void;
}

/**
 * Checks catalogs of one kind. Each check gives a copy, or throws the first fault it finds. Nothing is normalised: the
 * signature covers it as it came.
 */
interface CatalogContract<List extends string, Entry> {
  validateSource(value: unknown): CatalogSource<List, Entry>;
  validate(value: unknown): SignedCatalog<List, Entry>;
  /** The text that a signed catalog's signature covers. */
  canonical(value: unknown): string;
}

export function createCatalogContract<List extends string, Entry extends { readonly id: string }>(
  definition: CatalogDefinition<List, Entry>,
): CatalogContract<List, Entry> {
  const { time, invalidLifetime, requireEntry } = definition;
  const source = { schemaVersion: oneOf(1), [definition.list]: list(definition.entry, definition.most) };
  const signature = { revision: pattern('^[0-9a-f]{64}$'), issuedAt: time, expiresAt: time };
  const isSource = createSchemaTest<CatalogSource<List, Entry>>(record(source));
  const isSigned = createSchemaTest<SignedCatalog<List, Entry>>(record({ ...source, ...signature }));

  function accept<Catalog extends CatalogSource<List, Entry>>(
    value: unknown,
    isSupported: (value: unknown) => value is Catalog,
  ): Catalog {
    if (!isSupported(value)) throw new Error(definition.unsupported);
    assertJsonData(value);
    const ids = new Set<string>();
    for (const entry of value[definition.list]) {
      requireEntry?.(entry, ids.has(entry.id));
      ids.add(entry.id);
    }
    return structuredClone(value);
  }

  function validate(value: unknown): SignedCatalog<List, Entry> {
    const catalog = accept(value, isSigned);
    const isDated = [catalog.issuedAt, catalog.expiresAt].every((text) => !Number.isNaN(Date.parse(text)));
    if (invalidLifetime && !isDated) throw new Error(invalidLifetime);
    return catalog;
  }

  return Object.freeze({
    validate,
    validateSource: (value: unknown) => accept(value, isSource),
    canonical: (value: unknown) => canonicalJson(validate(value), sortedNamesAfterIndices),
  });
}
