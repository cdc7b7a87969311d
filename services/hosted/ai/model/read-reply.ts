import { Ajv, type ErrorObject, type ValidateFunction } from 'ajv';
import { jsonrepair } from 'jsonrepair';

import { isRecord, type JsonRecord, listOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { Form } from '../guides/form.ts';
import { type OperationGuide, UnfitReply } from '../guides/guide.ts';

/** The model answered in plain words where JSON was asked for. */
export class NoJson extends UnfitReply {}

/** What the model wrote, as a record that fits the guide's form. Throws `UnfitReply` when there is none. */
export function readReply({ form, prose }: OperationGuide, reply: string): JsonRecord {
  const said = withoutThoughts(reply);
  if (!said) throw new UnfitReply('It is empty.');
  return prose ? readProse(form, prose, said) : readJson(form, said);
}

/** Some models think aloud first. The opening tag may be part of the server's template, and so be missing. */
export function withoutThoughts(reply: string): string {
  const thoughts = /^\s*<think>/.test(reply)
    ? /^[\s\S]*?(?:<\/think>|$)/
    : /^(?:(?!<think>)[\s\S])*?\n<\/think>\n/;
  return reply.replace(thoughts, '').trim();
}

function readProse(form: Form, member: string, said: string): JsonRecord {
  const start = said.lastIndexOf('<notes>');
  const hasNotes = start >= 0 && /^<notes>\s*(?:\{[\s\S]*\})?\s*(?:<\/notes>)?$/.test(said.slice(start));
  const text = hasNotes ? said.slice(0, start).trim() : said;
  if (!text) throw new UnfitReply('The text before <notes> is missing.');
  const [notes] = hasNotes ? recordsIn(said.slice(start)) : [];
  const { written, errors } = check(form, { ...notes, [member]: text });
  // A long text isn't written again for the sake of a note that it can do without.
  const faulty = errors.map(({ instancePath }) => instancePath.split('/')[1]);
  if (faulty.some((name) => name === undefined || form.required?.includes(name))) {
    throw new UnfitReply(`In <notes>: ${describe(errors)}`);
  }
  return Object.fromEntries(Object.entries(written).filter(([name]) => !faulty.includes(name)));
}

function readJson(form: Form, said: string): JsonRecord {
  const found = recordsIn(said);
  if (found.length === 0) {
    if (RECORD_START.test(said)) throw new UnfitReply('Its JSON is broken: close every string and bracket.');
    throw new NoJson('It holds no JSON object.');
  }
  // Words around the reply may have braces of their own.
  const meant = found.filter((record) => Object.keys(record).some((name) => form.properties?.[name]));
  const checked = (meant.length > 0 ? meant : found).map((record) => check(form, record));
  const last = checked.at(-1) as Checked;
  if (last.errors.length > 0) throw new UnfitReply(describe(last.errors));
  const fitting = checked.filter(({ errors }) => errors.length === 0);
  // One of them may be quoted from a page.
  if (new Set(fitting.map(({ written }) => JSON.stringify(written))).size > 1) {
    throw new UnfitReply('It holds several JSON objects. Give exactly one.');
  }
  return last.written;
}

const RECORD_START = /\{\s*(?:["'“]?\w+["'”]?\s*:|\/[/*])/;

/** The outermost JSON objects in a text, mended where they need it. */
function recordsIn(text: string): JsonRecord[] {
  const whole = parseJson(keepBackslashes(text));
  if (isRecord(whole)) return [whole];
  const records: JsonRecord[] = [];
  let rest = text;
  for (let start = rest.search(RECORD_START); start >= 0; start = rest.search(RECORD_START)) {
    const length = recordLength(rest.slice(start));
    if (length === undefined) break;
    const record = repaired(rest.slice(start, start + length));
    if (isRecord(record)) records.push(record);
    rest = rest.slice(start + length);
  }
  return records;
}

/** Up to the brace that closes the first one. Only that very brace may be missing: more is a reply that broke off. */
function recordLength(text: string): number | undefined {
  let depth = 0;
  const tokens = /"(?:[^"\\]|\\[\s\S])*"|(?<=[{[,:]\s*)'(?:[^'\\]|\\[\s\S])*'|["{}[\]]/g;
  for (const { 0: token, index } of text.matchAll(tokens)) {
    if (token === '"') return undefined;
    if (token === '{' || token === '[') depth++;
    if ((token === '}' || token === ']') && --depth === 0) return index + 1;
  }
  return depth === 1 && /["\]}]$/.test(text) ? text.length : undefined;
}

function repaired(json: string): unknown {
  try {
    return JSON.parse(jsonrepair(keepBackslashes(json)));
  } catch {
    return undefined;
  }
}

/** Commands of TeX that JSON would read as a control character and some letters. */
const TEX = /(?:[bfr][a-z]|t(?:imes|heta|ilde|frac|riangle|ext[a-z]*\{|au\b)|n(?:eq|abla|otin)\b)/y;
const ESCAPE = /["'\\/bfnrt]|u[\da-fA-F]{4}/y;

/** Doubles the backslashes that a model forgot to double, as in `\frac` and `\alpha`. */
function keepBackslashes(json: string): string {
  return json.replace(/\\[\s\S]/g, (pair, at: number) => {
    TEX.lastIndex = at + 1;
    ESCAPE.lastIndex = at + 1;
    return TEX.test(json) || !ESCAPE.test(json) ? `\\${pair}` : pair;
  });
}

interface Checked {
  readonly written: JsonRecord;
  readonly errors: readonly ErrorObject[];
}

const validators = new WeakMap<Form, ValidateFunction>();

function check(form: Form, record: JsonRecord): Checked {
  // Forms are made for single questions too, and one compiler for all would keep them for good.
  const validate =
    validators.get(form) ??
    new Ajv({ allErrors: true, coerceTypes: true, meta: false, validateSchema: false }).compile(form);
  validators.set(form, validate);
  const written = tidy(form, record) as JsonRecord;
  return { written, errors: validate(written) ? [] : (validate.errors ?? []) };
}

/** Without the members that models add of their own, and the nulls that they write for what they leave out. */
function tidy({ items, properties, additionalProperties }: Form, value: unknown): unknown {
  if (items && Array.isArray(value))
    return value.filter((item) => item !== null).map((item) => tidy(items, item));
  if (!properties || !isRecord(value)) return value;
  const members = Object.entries(value).flatMap(([name, member]) => {
    const form = Object.hasOwn(properties, name) ? properties[name] : undefined;
    if (member === null || (!form && !additionalProperties)) return [];
    return [[name, form ? tidy(form, member) : member]];
  });
  return Object.fromEntries(members);
}

function describe(errors: readonly ErrorObject[]): string {
  const sentences = errors.slice(0, 6).map(({ instancePath, message, params }) => {
    const place =
      instancePath
        .slice(1)
        .replace(/\/(\d+)/g, '[$1]')
        .replaceAll('/', '.') || 'The object';
    const allowed = listOf(params.allowedValues).map((value) => JSON.stringify(value));
    return `${place} ${allowed.length > 0 ? `must be one of ${allowed.join(', ')}` : message}.`;
  });
  return sentences.join(' ');
}
