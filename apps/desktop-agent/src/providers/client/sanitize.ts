// Cleans what a server says of its tools and their results, before a planner, a card or an answer sees it.
import {
  isFilledText,
  isOneOf,
  isRecord,
  type JsonRecord,
  listOf,
  membersOf,
  textOf,
} from '#shared/checks.ts';
import type { McpContent, McpToolResult, ProviderToolDescriptor } from '#shared/providers/tools.ts';

export const MOST_TOOLS = 500;
export const LONGEST_TOOL_NAME = 160;
const LONGEST_SCHEMA = 32_000;
const LONGEST_LINK = 2000;
const LARGEST_RESULT = 2 * 1024 * 1024;

const TOO_LARGE =
  'The provider result exceeds the local evidence limit. Request a smaller page or narrower set of fields; no partial result was retained.';

export function sanitizeTools(tools: readonly unknown[], most = MOST_TOOLS): ProviderToolDescriptor[] {
  return tools.filter(canBeCalled).slice(0, most).map(sanitizeTool);
}

/**
 * Whether a tool can be called. It may want to be started as a task and asked for its result later, which
 * this client doesn't do.
 */
function canBeCalled(tool: unknown): boolean {
  return membersOf(membersOf(tool).execution).taskSupport !== 'required';
}

function sanitizeTool(tool: unknown): ProviderToolDescriptor {
  const { name, title, description, inputSchema, outputSchema, annotations: hints } = membersOf(tool);
  return {
    name: textOf(name).slice(0, LONGEST_TOOL_NAME),
    title: textOf(title).slice(0, 200) || null,
    description: textOf(description).slice(0, 2000),
    inputSchema: sanitizeSchema(inputSchema),
    outputSchema: sanitizeSchema(outputSchema),
    annotations: isRecord(hints)
      ? {
          readOnlyHint: hints.readOnlyHint === true,
          destructiveHint: hints.destructiveHint === true,
          idempotentHint: hints.idempotentHint === true,
          openWorldHint: hints.openWorldHint !== false,
        }
      : {},
  };
}

function sanitizeSchema(schema: unknown): JsonRecord {
  const text = isRecord(schema) ? JSON.stringify(schema) : '';
  if (!text || text.length > LONGEST_SCHEMA) return { type: 'object', properties: {} };
  return JSON.parse(text, (key, value) => {
    // Some languages write an empty table as an empty list, and others what isn't there as null.
    if (isOneOf(key, ['properties', '$defs', 'definitions']) && isEmptyList(value)) return {};
    return value === null && !isOneOf(key, ['default', 'const']) && !/^\d+$/.test(key) ? undefined : value;
  });
}

const isEmptyList = (value: unknown) => Array.isArray(value) && value.length === 0;

export function sanitizeToolResult(result: unknown): McpToolResult {
  const sent = membersOf(result);
  const text = JSON.stringify(
    Array.isArray(sent.content) ? { ...sent, content: sent.content.map(inWords) } : sent,
  );
  if (Buffer.byteLength(text) > LARGEST_RESULT) {
    return { isError: true, content: [{ type: 'text', text: TOO_LARGE }], structuredContent: null };
  }
  const { isError, content, structuredContent }: JsonRecord = JSON.parse(text);
  return {
    isError: isError === true,
    content: listOf(content).flatMap(sanitizeContent),
    structuredContent: isRecord(structuredContent) ? structuredContent : null,
  };
}

/** A file in words: its text when it has one, else what it was, so that nobody takes it for nothing. */
function inWords(item: unknown): unknown {
  const { type, resource, mimeType } = membersOf(item);
  const file = membersOf(resource);
  const kind = textOf(mimeType || file.mimeType).slice(0, 100) || 'of an unknown kind';
  const name = textOf(file.uri).slice(0, LONGEST_LINK);
  if (type === 'image') return { type: 'text', text: `[A picture, ${kind}, which can’t be shown here]` };
  if (type === 'audio') return { type: 'text', text: `[A recording, ${kind}, which can’t be played here]` };
  if (type !== 'resource') return item;
  const text = typeof file.text === 'string' ? file.text : decodedText(file);
  return text === null
    ? { type: 'text', text: `[A file, ${kind}, which can’t be read here: ${name}]` }
    : { type: 'text', text: name ? `${name}\n\n${text}` : text };
}

/** The text in a file. Some servers send all alike, also those that are texts. */
function decodedText({ mimeType, blob }: JsonRecord): string | null {
  if (!/^text\/|[/+](?:json|xml|ya?ml)\b/i.test(textOf(mimeType)) || !isFilledText(blob)) return null;
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(Buffer.from(blob, 'base64'));
  } catch {
    return null;
  }
}

function sanitizeContent(item: unknown): McpContent[] {
  const { type, text, name, description, uri } = membersOf(item);
  if (type === 'text') return [{ type, text: textOf(text) }];
  const link = textOf(uri);
  // A link that was cut short would lead somewhere else.
  if (type !== 'resource_link' || !link || link.length > LONGEST_LINK) return [];
  const about = textOf(description).slice(0, 500);
  return [
    { type, name: textOf(name || 'Resource').slice(0, 200), ...(about && { description: about }), uri: link },
  ];
}

/** The texts of a result, in their order. */
export function textsOfResult({ content }: McpToolResult): string[] {
  return content.flatMap((item) => (item.type === 'text' ? [item.text] : []));
}
