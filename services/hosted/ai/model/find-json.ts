import { isRecord } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';

/** The record in what a model wrote: many think aloud first, or wrap it in a code block. */
export function findJson(text: string): unknown {
  const said = text.replace(/^[\s\S]*<\/think>/, '');
  const record = said.slice(said.indexOf('{'), said.lastIndexOf('}') + 1);
  return withoutNulls(parseJson(record));
}

/** Models write null for what they leave out. */
function withoutNulls(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutNulls);
  if (!isRecord(value)) return value;
  const members = Object.entries(value).filter(([, member]) => member !== null);
  return Object.fromEntries(members.map(([name, member]) => [name, withoutNulls(member)]));
}
