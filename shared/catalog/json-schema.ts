import { Ajv } from 'ajv';

export type JsonSchema = Readonly<Record<string, unknown>>;
type Members = Readonly<Record<string, JsonSchema>>;

const ajv = new Ajv();

/**
 * Tells whether data conforms to a schema. Texts are measured in characters, not in UTF-16 units. The schema is
 * compiled to code when it is first needed, which pages don't allow: nothing they load may come here.
 */
export function createSchemaTest<Value>(schema: JsonSchema): (value: unknown) => value is Value {
  let conforms: ((value: unknown) => value is Value) | undefined;
  return (value) => {
    conforms ??= ajv.compile<Value>(schema);
    return conforms(value);
  };
}

/** A record with these members and no others. */
export function record(required: Members, optional: Members = {}): JsonSchema {
  return {
    type: 'object',
    additionalProperties: false,
    required: Object.keys(required),
    properties: { ...required, ...optional },
  };
}

export const anyRecord: JsonSchema = { type: 'object' };

export function list(items: JsonSchema, most: number, fewest = 0): JsonSchema {
  return { type: 'array', items, minItems: fewest, maxItems: most };
}

export function text(longest: number, shortest = 1): JsonSchema {
  return { type: 'string', minLength: shortest, maxLength: longest };
}

export function pattern(source: string, longest?: number): JsonSchema {
  return { type: 'string', pattern: source, ...(longest && { maxLength: longest }) };
}

export const identifier = pattern('^[A-Za-z0-9][A-Za-z0-9._-]*$', 160);

/** The id of an agent that we publish ourselves. */
export const FIRST_PARTY_AGENT_ID = '^orvanta\\.[a-z0-9][a-z0-9._-]*$';

export const flag: JsonSchema = { type: 'boolean' };

export function oneOf(...choices: readonly unknown[]): JsonSchema {
  return { enum: choices };
}
