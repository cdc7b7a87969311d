import { cutWords } from '#shared/ai/told-words.ts';
import { type JsonRecord, membersOf } from '#shared/checks.ts';
import type { Transcript } from '#shared/providers/plan.ts';
import { redactSensitiveFields } from './arguments.ts';
import { idsIn, isSame } from './ids.ts';
import { namesOfIds } from './names-of-ids.ts';
import { LONGEST_NAME, lineOf, linesIn, ownRecords, recordsIn } from './told-records.ts';

const LONGEST_RECORD = 2000;
const ROOM_FOR_RECORDS = 9000;

/**
 * The records whose ids a call names, as the app told them before it, each as JSON. Whoever wants one back that was
 * deleted or changed can have it only from this.
 */
export function recordsBefore(body: unknown, transcript: Transcript = []): string[] {
  const told = recordsIn(transcript);
  const lines = linesIn(transcript);
  let room = ROOM_FOR_RECORDS;
  const named = namesOfIds(body, transcript);
  const ids = idsIn(body).filter(([id]) => named.some((one) => isSame(one.of, id)));
  const records = ids.flatMap(([id, member]) => {
    // A list tells less of each than the record itself, and what was read last is true.
    const [known] = ownRecords([id, member], told)
      .toReversed()
      .toSorted((one, other) => Object.keys(other).length - Object.keys(one).length);
    return known
      ? recordInShort(membersOf(redactSensitiveFields(known)))
      : cutWords(lineOf([id, member], lines), LONGEST_RECORD) || [];
  });
  return [...new Set(records)].filter(({ length }) => {
    room -= length;
    return room >= 0;
  });
}

/**
 * A record as a short text, without its longest members where there is no room for all: half a text would be
 * put back as if it were all of it.
 */
function recordInShort(record: JsonRecord): string {
  const lengths = Object.entries(record).map((member) => [member[0], JSON.stringify(member).length] as const);
  let room = LONGEST_RECORD;
  const missing = new Set<string>();
  for (const [name, length] of lengths.toSorted(([, one], [, other]) => one - other)) {
    room -= length;
    if (room < 0) missing.add(name);
  }
  const told = Object.fromEntries(Object.entries(record).filter(([name]) => !missing.has(name)));
  const without = missing.size > 0 ? ` without its ${cutWords([...missing].join(', '), LONGEST_NAME)}` : '';
  return JSON.stringify(told) + without;
}
