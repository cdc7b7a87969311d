import { jsonrepair } from 'jsonrepair';

import { isRecord, type JsonRecord } from '#shared/checks.ts';
import { parseJsonExactly } from '#shared/parse-json.ts';

const RECORD_START = /\{\s*(?:["'“]?\w+["'”]?\s*:|\/[/*])/;

/** Whether a text holds something that was meant as a JSON object, whole or not. */
export const beginsRecord = (text: string) => RECORD_START.test(text);

/** A text without a code fence around all of it. */
export const unfenced = (text: string) => text.replace(/^```\w*\n((?:(?!```)[\s\S])*?)\n?```$/, '$1').trim();

/** The list that a text is, and nothing else. */
export function listIn(text: string): unknown[] | undefined {
  const bare = unfenced(text);
  const value = /^\[[\s\S]*\]$/.test(bare) ? repaired(bare) : undefined;
  return Array.isArray(value) ? value : undefined;
}

/** The outermost JSON objects in a text, mended where they need it. */
export function recordsIn(text: string): JsonRecord[] {
  const whole = parseJsonExactly(keepBackslashes(unfenced(text)));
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

/** What a model may leave open at the end. More is a reply that broke off. */
const MOST_OPEN = 2;

/** The length of the first record in a text, up to the brace that closes it. */
function recordLength(text: string): number | undefined {
  let depth = 0;
  let end = text.trimEnd();
  const tokens = /"(?:[^"\\]|\\[\s\S])*"|(?<=[{[,:]\s*)'(?:[^'\\]|\\[\s\S])*'|["{}[\]]|```/g;
  for (const { 0: token, index } of text.matchAll(tokens)) {
    if (token === '"') return undefined;
    // Whatever is said behind the closing fence is no part of it.
    if (token === '```') {
      end = text.slice(0, index).trimEnd();
      break;
    }
    if (token === '{' || token === '[') depth++;
    if ((token === '}' || token === ']') && --depth === 0) return index + 1;
  }
  return depth <= MOST_OPEN && /(?:["\]}\d]|true|false|null)$/.test(end) ? end.length : undefined;
}

function repaired(json: string): unknown {
  try {
    return parseJsonExactly(jsonrepair(keepBackslashes(json)));
  } catch {
    return undefined;
  }
}

/** Commands of TeX, which JSON would read as a control character and some letters. */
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
