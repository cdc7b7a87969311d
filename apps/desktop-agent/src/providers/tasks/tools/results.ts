// What is read out of a tool's result.
import { isDeepStrictEqual } from 'node:util';

import { isRecord, type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { parseJson, parseJsonExactly } from '#shared/parse-json.ts';
import type { ProviderTranscriptEntry } from '#shared/providers/plan.ts';
import type { McpToolResult } from '#shared/providers/tools.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { ANSWERED_WITH_ERROR } from '#shared/turns/proposal.ts';
import { parseSecureUrl } from '#shared/web/web-url.ts';
import { argumentLabel } from '../../../turns/approvals/shown-arguments.ts';
import { withoutNotedSecrets } from '../../../turns/redaction/noted-secrets.ts';
import { httpStatusOf, mcpFailure } from '../../client/failures.ts';
import { textsOfResult } from '../../client/sanitize.ts';

/** The text of a result, with the blanks at its ends: they are part of a file that is changed and written back. */
export function providerResultText(result: McpToolResult): string {
  const { structuredContent } = result;
  const texts = textsOfResult(result).filter((text) => text.trim());
  const said = texts.join('\n\n') || (structuredContent ? JSON.stringify(structuredContent) : '');
  // Data is parsed later on, which words after it would prevent.
  if (typeof (parseJson(said) ?? '') === 'object') return said;
  return [said, ...linksInWords(result)].filter(Boolean).join('\n\n');
}

/** Why an app refused, as people say it: many send their reason as data, or as words and then data. */
export function refusalInWords(result: McpToolResult): string {
  const said = providerResultText(result)
    .trim()
    .replace(/^MCP error -?\d+: /, '');
  const start = said.search(/[[{]/);
  const reason = start < 0 ? '' : reasonIn(parseJson(said.slice(start)));
  return reason ? said.slice(0, start) + reason : said;
}

/** What became of a call that the app forbids, for after its name. The page of a web server says nothing more. */
export function forbiddenInWords(error: unknown): string {
  if (httpStatusOf(error) !== 403 || mcpFailure(error).mcpFailureReason) return '';
  const text = errorMessage(error).replace(/^Error POSTing to endpoint[^:]*: ?/, '');
  const said = refusalInWords({ isError: true, content: [{ type: 'text', text }], structuredContent: null });
  return !said || /<\w/.test(said) ? 'refused this' : `refused this: “${said.slice(0, 500)}”`;
}

const REASONS = ['message', 'error_description', 'detail', 'error', 'errors'];

function reasonIn(data: unknown, depth = 0): string {
  if (typeof data === 'string') return data.trim();
  if (typeof data !== 'object' || depth > 5) return '';
  const within = (value: unknown) => reasonIn(value, depth + 1);
  if (Array.isArray(data)) return data.map(within).filter(Boolean).join('; ');
  const { path, ...members } = membersOf(data);
  const reason = REASONS.map((name) => within(members[name])).find(Boolean);
  return reason ? [...listOf(path), reason].join(': ') : '';
}

function linksInWords({ content }: McpToolResult): string[] {
  return content.flatMap((item) =>
    item.type === 'resource_link'
      ? [[item.name, item.description, item.uri].filter(Boolean).join(' – ')]
      : [],
  );
}

/** What the transcript keeps of a result. An error stays one: its text may be empty, or read like an answer. */
export function keptResult(result: McpToolResult, label: string): unknown {
  const { isError, structuredContent } = result;
  if (isError) {
    const message = providerResultText(result) || `${label} rejected the provider action.`;
    return { isError: true, message };
  }
  if (!structuredContent) return providerResultText(result);
  const words = [...textsOfResult(result), ...linksInWords(result)].filter((text) => text.trim());
  if (words.length === 0 || repeatsData(words, structuredContent)) return structuredContent;
  return { text: words.join('\n\n'), structuredContent };
}

/**
 * Whether the texts of a result repeat its data. As a rule they do, in one piece or one for each member. Else
 * either may hold the answer.
 */
function repeatsData(texts: readonly string[], data: JsonRecord): boolean {
  const values = texts.map((text) => parseJsonExactly(text) ?? text);
  const said = values.length === 1 ? [values, values[0]] : [values];
  // What is no record servers put into one, under this name.
  return said.some((value) => isDeepStrictEqual(value, data) || isDeepStrictEqual(value, data.result));
}

const MOST_IDS = 4;
const MOST_IN_WORDS = 2;
const ID = /^(?=.*\d)[\w./:#-]{1,120}$/;
const MADE = 'appointment|booking|case|confirmation|invoice|order|reference|reservation|ticket|tracking';
const ID_LABEL = new RegExp(
  String.raw`\b(?:id|uuid|url|link|reference|confirmation|(?:${MADE}) (?:code|number|no|nr))$|^(?:number|no|nr|${MADE})$`,
  'i',
);
/** The words for what was made, also at the beginning of a sentence. */
const MADE_IN_WORDS = MADE.replace(/\b[a-z]/g, (first) => `[${first}${first.toUpperCase()}]`);
const ID_IN_WORDS = new RegExp(
  String.raw`#\d+\b|\b(?:[Ii][Dd]|${MADE_IN_WORDS})\b(?: (?:code|number|no\.?|nr\.?|id))?(?: is)?[:#\s]*[\w-]*\d[\w-]*|\b[A-Z]{1,10}-\d+\b|https:\/\/[\w./?=&%+-]*\w`,
  'g',
);
/**
 * A name of a few plain words. It comes from the app: a few plain words say which number it is, and nothing
 * else.
 */
const FEW_WORDS = /^(?:[a-z]{1,20} ){0,3}[a-z]{1,20}$/;

/** A text that tells an error, as "Error: no such note", "Note 7 not found". */
const ERROR_IN_WORDS =
  /^\W*(?:error(?: \d+)?\s*:|(?:failed|unable) to\b|(?:cannot|can['’]t|could not|couldn['’]t)\b)|^[^:"“]*\bnot found[.!]?$/i;

/**
 * Whether an answer tells an error. Many servers answer a call that they refuse like any other, without
 * calling it one.
 */
function readsLikeError(text: string, data: unknown): boolean {
  const { error, ok, success } = membersOf(data);
  return Boolean(error) || ok === false || success === false || ERROR_IN_WORDS.test(text.trim());
}

/**
 * The number and the address that a change gave and was not sent: by them, what it made can be changed again.
 * Later requests tell them outside of what counts as data, so no words of the app's are among them, and no
 * address that may hold a key.
 */
export function idsGiven(result: McpToolResult, sent: unknown): string {
  const text = providerResultText(result);
  const data = result.structuredContent ?? parseJsonExactly(text);
  if (result.isError || readsLikeError(text, data)) return ANSWERED_WITH_ERROR;
  const isData = typeof data === 'object' && data !== null;
  const ids = isData
    ? valuesIn(data).flatMap(([name, value]) => {
        const label = argumentLabel(name).toLowerCase();
        const [kind] = ID_LABEL.exec(label) ?? [];
        return kind && ID.test(value)
          ? { value, told: `${FEW_WORDS.test(label) ? label : kind}: ${value}` }
          : [];
      })
    : // A part of a new key may look like a number.
      (withoutNotedSecrets(text).match(ID_IN_WORDS) ?? []).map((value) => ({ value, told: value }));
  const known = new Set(valuesIn(sent).map(([, value]) => value));
  const given = ids.filter(({ value }) => !known.has(value) && !value.includes('?'));
  // A list in words, of which nobody knows what is meant.
  if (!isData && given.length > MOST_IN_WORDS) return '';
  return given
    .slice(0, MOST_IDS)
    .map(({ told }) => told)
    .join(', ');
}

/**
 * All values in the data, each with the name of the record that it stands in. Of a list nobody knows which
 * member is meant, unless it has only one.
 */
function valuesIn(data: unknown, name = '', record = ''): (readonly [name: string, value: string])[] {
  if (Array.isArray(data)) return data.length === 1 ? valuesIn(data[0], name, record) : [];
  if (isRecord(data)) return Object.entries(data).flatMap(([key, member]) => valuesIn(member, key, name));
  if (record && /^(?:id|number|no|nr)$/i.test(name)) return [[`${record}_${name}`, String(data ?? '')]];
  return [[name, String(data ?? '')]];
}

/** What later steps of a task may refer to. */
export function outputOf(
  result: McpToolResult,
): Pick<TaskExecution, 'output' | 'outputText' | 'generatedImage'> {
  const shown: Pick<TaskExecution, 'generatedImage'> = { generatedImage: { ...result.picture } };
  return {
    ...(result.picture && shown),
    output: result.structuredContent ?? { content: result.content },
    outputText: providerResultText(result),
  };
}

export function isErrorEntry({ result }: ProviderTranscriptEntry): boolean {
  return membersOf(result).isError === true;
}

/** Whether an app has refused a call, also in an answer that it doesn't call an error. */
export function isRefusedEntry(entry: ProviderTranscriptEntry): boolean {
  const { structuredContent = entry.result, text } = membersOf(entry.result);
  const said = textOf(text ?? structuredContent);
  return isErrorEntry(entry) || readsLikeError(said, parseJsonExactly(said) ?? structuredContent);
}

/** The record or list that an entry's result holds, also as JSON in a text. Null for an error and for mere words. */
export function dataOfEntry(entry: ProviderTranscriptEntry): object | null {
  const held = membersOf(entry.result).structuredContent ?? entry.result;
  const data = typeof held === 'string' ? parseJsonExactly(held) : held;
  return typeof data !== 'object' || isErrorEntry(entry) || membersOf(data).isError ? null : data;
}

export function ownMember(value: unknown, name: string): unknown {
  const isOwn = typeof value === 'object' && value !== null && Object.hasOwn(value, name);
  return isOwn ? Reflect.get(value, name) : undefined;
}

/** The first hundred records of each list that one of the dotted paths leads to. */
export function recordsAt(data: unknown, paths: readonly string[]): unknown[] {
  return paths
    .flatMap((path) => listOf(path.split('.').filter(Boolean).reduce(ownMember, data)).slice(0, 100))
    .filter(isRecord);
}

/** Those fields of a record that can be a choice's value or label, as text. */
export function usableValues(record: unknown, fields: readonly string[] = []): string[] {
  return fields
    .map((field) => ownMember(record, field))
    .filter((value) => typeof value === 'string' || typeof value === 'number')
    .map(String)
    .filter((text) => text.trim() !== '' && text.length <= 500);
}

/** The link to offer as the result: a publication's own, else the only resource link. Never one found in a text. */
export function verifiedProviderResultUrl(
  { content }: McpToolResult,
  publicationUrl?: unknown,
): string | null {
  const linkable = (address: unknown) => parseSecureUrl(address)?.href.replace(/[<>]/g, encodeURIComponent);
  const links = new Set(
    content.map((item) => item.type === 'resource_link' && linkable(item.uri)).filter(Boolean),
  );
  return linkable(publicationUrl) || (links.size === 1 && [...links][0]) || null;
}

/** The sign-in link in what a provider's set-up tool answers. */
export function providerResultUrl({ content }: McpToolResult): string | null {
  const addresses = content.flatMap((item) =>
    item.type === 'text' ? (item.text.match(/https:\/\/[^\s<>()\]"']+/g) ?? []) : item.uri,
  );
  return addresses.map(parseSecureUrl).find(Boolean)?.href ?? null;
}
