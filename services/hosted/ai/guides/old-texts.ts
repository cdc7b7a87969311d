// What the conversation has of a page or record of an app, where somebody may have written something since.
import type { AnyFacts } from '#shared/ai/operations.ts';
import { partsOf } from '#shared/ai/told-words.ts';
import { type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';

/** So many words in a row, and so many such rows, no other text shares by chance, or because a line was taken out again. */
const WORDS_IN_ROW = 4;
const MOST_ROWS = 8;

/** Such a tool replaces nothing. */
const ADDS = /(?:^|[._-])(?:add|append|create|insert|new|post|reply|send)(?![a-z])/;

interface Call {
  readonly tool: { readonly name: string };
  readonly arguments?: JsonRecord;
}

/**
 * Whether a call writes what was once put before the person, and neither they nor the app have told since the request
 * began. In place of a whole page it would take out what was written there meanwhile.
 */
export function repeatsOldText({ tool, arguments: args }: Call, facts: AnyFacts): boolean {
  if (ADDS.test(tool.name)) return false;
  const { context, tools: _, ...asked } = facts;
  const { conversationMessages, ...told } = membersOf(context);
  const messages = listOf(conversationMessages).map((message) => {
    const { role, text, content } = membersOf(message);
    return { isPersons: role === 'user', ...partsOf(textOf(text || content)) };
  });
  const shown = rowsIn(messages.map((message) => message.shown));
  if (shown.size === 0) return false;
  const known = rowsIn([asked, told, messages.filter(({ isPersons }) => isPersons)]);
  return [...rowsIn(args)].filter((row) => shown.has(row) && !known.has(row)).length >= MOST_ROWS;
}

/** In texts and in JSON within them alike. */
function rowsIn(value: unknown): ReadonlySet<string> {
  const text = JSON.stringify(value ?? '').replace(/\\+[nrt]/g, ' ');
  const words = text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
  return new Set(words.slice(WORDS_IN_ROW - 1).map((_, at) => words.slice(at, at + WORDS_IN_ROW).join(' ')));
}
