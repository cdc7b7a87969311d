// Keys that services make look like nothing else: long, with letters and digits at random. Pages that list them often call
// them just "Key", as issues, settings and songs have one, too. So both must be there, the name and the look.
import type { Mask } from './mask.ts';

/** What a key may be called that everybody may read, or that finds something */
const OTHER_KEY =
  '(?:public|primary|foreign|partition|sort|cache|issue|project|object|translation|message|lookup|hash|index)[ _-]?';
/**
 * "API keys", "Name<tab>Key", `- columnheader "Key" [ref=e6]`, "your staging key is", "put this key into the file: …", but
 * not "key events"
 */
const NAMES_KEYS = new RegExp(
  String.raw`(?<!\p{L}|${OTHER_KEY})(?:\p{L}*schlüssel|keys?)["*]*(?: \[[^\]\n]{1,40}\]|:)*[ \t]*(?:$|[\t|:=]|(?:is|are|ist|sind|lautet|lauten)(?!\p{L}))|(?<!\p{L})(?:this|my|diesen|meinen) (?:key|schlüssel)(?!\p{L})[^\n]{0,60}: `,
  'iu',
);
const KEY = /(?<![^\s"'\x60*(|:=])[\w-]{20,200}(?=["'\x60*)|.,;:]*(?:\s|$))/g;
/** A commit, the checksum of a file, the id of a record */
const IS_ID = /^(?:[\da-f]{40}|[\da-f]{64}|[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})$/i;
const isRandom = (word: string) =>
  !IS_ID.test(word) && (word.match(/\d(?=[a-z])|[a-z](?=\d)/gi)?.length ?? 0) > 5;
/** How far below their name, or below the last one, a key may stand */
const REACH = 300;

export function maskRandomKeys(text: string, mask: Mask): string {
  let end = 0;
  return text.replace(/.+/g, (line, at: number) => {
    const isNaming = NAMES_KEYS.test(line);
    if (!isNaming && at >= end) return line;
    const masked = line.replace(KEY, (word) => (isRandom(word) ? mask(word) : word));
    if (isNaming || masked !== line) end = at + line.length + REACH;
    return masked;
  });
}
