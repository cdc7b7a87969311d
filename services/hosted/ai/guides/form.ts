import type { JsonRecord } from '#shared/checks.ts';

declare const written: unique symbol;

/**
 * The key under which a form marks what a model often writes otherwise than asked. `rest` is an open record:
 * what stands beside it belongs into it. A `remark` is left out where there is none, and not said to be
 * "none". A `status` may be missing where a tool is named, and is its first choice then. A `thought` is asked
 * for because it helps the model, and is empty where it is missing. A `reference` to an element may stand
 * alone in place of its record, and be called "ref". A `guess` is a choice or a number that the application
 * can do without: any other word there counts as none. The schema that a server gets has no marks.
 */
export const readAs = Symbol('readAs');

/** What models call the members of a record, or the words of a choice, instead. */
export const otherNames = Symbol('otherNames');
type OtherNames<Value> = {
  readonly [Name in keyof Value]?: readonly string[];
};
/** Other names for what is said to the person at the end of a task. */
export const ANSWER_NAMES = { message: ['answer', 'response', 'reply', 'result'] };

/** A JSON schema: it tells the model what to write, checks what it wrote, and gives that a type. */
export interface Form<Value = unknown> {
  readonly type: 'string' | 'boolean' | 'number' | 'integer' | 'array' | 'object';
  readonly title?: string;
  readonly description?: string;
  readonly enum?: readonly string[];
  readonly minimum?: number;
  readonly maximum?: number;
  readonly items?: Form;
  readonly minItems?: number;
  readonly maxItems?: number;
  readonly properties?: Readonly<Record<string, Form>>;
  readonly required?: readonly string[];
  readonly additionalProperties?: boolean;
  readonly [written]?: Value;
  readonly [readAs]?: 'rest' | 'remark' | 'status' | 'reference' | 'thought' | 'guess';
  readonly [otherNames]?: Readonly<Record<string, readonly string[]>>;
}

/** The type of what fits a form. */
export type Written<Of> = Of extends Form<infer Value> ? Value : never;

type WrittenMembers<Members> = {
  readonly [Name in keyof Members as Name extends `${string}?` ? never : Name]: Written<Members[Name]>;
} & {
  readonly [Name in keyof Members as Name extends `${infer Bare}?` ? Bare : never]?: Written<Members[Name]>;
};

export const text: Form<string> = { type: 'string' };
export const remark: Form<string> = { ...text, [readAs]: 'remark' };
export const thought: Form<string> = { ...text, [readAs]: 'thought' };
export const reference: Form<string> = { ...text, [readAs]: 'reference' };
export const flag: Form<boolean> = { type: 'boolean' };
export const number: Form<number> = { type: 'number' };
export const whole: Form<number> = { type: 'integer' };
export const fraction: Form<number> = { type: 'number', minimum: 0, maximum: 1 };
/** How sure a model is. Some say only "high", and nothing rests on it. */
export const sureness: Form<number> = { ...fraction, [readAs]: 'guess' };
export const anyRecord: Form<JsonRecord> = { type: 'object', additionalProperties: true };
/** Any record of which some members are read. The prompt names them, and whatever else the model writes is kept. */
export const recordWith = <Known extends object>() => anyRecord as unknown as Form<Known>;
/** What an action works with. A record has at most one. */
export const details: Form<JsonRecord> = { ...anyRecord, [readAs]: 'rest' };

export function choice<const Value extends string>(...values: readonly Value[]): Form<Value> {
  return { type: 'string', enum: values };
}

/** How a task goes on. The first choice is the call of a tool. */
export function status<const Value extends string>(...values: readonly Value[]): Form<Value> {
  return { ...choice(...values), [readAs]: 'status' };
}

/** A choice that the application makes by itself where the model has made none. */
export function guess<const Value extends string>(...values: readonly Value[]): Form<Value> {
  return { ...choice(...values), [readAs]: 'guess' };
}

/** A choice among values that the prompt lists elsewhere. The model reads `title` in place of a second list. */
export function choiceAmong<Value extends string>(title: string, values: readonly Value[]): Form<Value> {
  return { ...choice(...values), title };
}

export function list<Item>(items: Form<Item>, most?: number, least?: number): Form<readonly Item[]> {
  return {
    type: 'array',
    items,
    ...(most !== undefined && { maxItems: most }),
    ...(least !== undefined && { minItems: least }),
  };
}

/** A record of these members. One whose name ends in `?` may be missing. */
export function record<Members extends Readonly<Record<string, Form | undefined>>>(
  members: Members,
): Form<WrittenMembers<Members>> {
  const forms = Object.entries(members).map(([name, form]) => [name.replace(/\?$/, ''), form]);
  return {
    type: 'object',
    properties: Object.fromEntries(forms),
    required: Object.keys(members).filter((name) => !name.endsWith('?')),
    additionalProperties: false,
  };
}

/**
 * A record that is read also where the model calls its members by these names: small letters, and nothing else. "date
 * time" stands for a time that is written as two members.
 */
export function alsoCalled<Value>(form: Form<Value>, names: OtherNames<Value>): Form<Value> {
  return { ...form, [otherNames]: names as Form[typeof otherNames] };
}

/** A choice that is read also where the model has these words for it. */
export function withSynonyms<Value extends string>(
  form: Form<Value>,
  words: { readonly [Name in Value]?: readonly string[] },
): Form<Value> {
  return { ...form, [otherNames]: words as Form[typeof otherNames] };
}

/** Members of a record by their names, for a sentence that tells a model what to write. */
export const membersNamed = <Value>(...names: readonly (keyof Value & string)[]): string => names.join(', ');

/** A form with a word on what belongs there. */
export function told<Value>(form: Form<Value>, description: string): Form<Value> {
  return { ...form, description };
}

/** The members of a record, one to a line: far shorter than its schema, and easier for a model to follow. */
export function outline({ properties = {}, required = [] }: Form, indent = ''): string[] {
  return Object.entries(properties).flatMap(([name, member]) => {
    const kind = `${kindOf(member)}${required.includes(name) ? '' : ', optional'}`;
    const line = `${indent}- ${name} (${kind})${member.description ? `: ${member.description}` : ''}`;
    return [line, ...outline(member.items ?? member, `${indent}  `)];
  });
}

function kindOf({ type, title, enum: values, items, maxItems, minimum, maximum }: Form): string {
  if (title) return title;
  if (values) return values.map((value) => JSON.stringify(value)).join(' | ');
  if (items) return `array of ${kindOf(items)}${maxItems === undefined ? '' : `, at most ${maxItems}`}`;
  return maximum === undefined ? type : `${type} from ${minimum} to ${maximum}`;
}
