import { cutWords } from '#shared/ai/told-words.ts';
import { isRecord, type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import type { Transcript } from '#shared/providers/plan.ts';
import type { ProviderToolDescriptor } from '#shared/providers/tools.ts';
import { defaultsLeftOut, EMPTY, NAMES, takesOnlyNew } from '#shared/providers/whole-record.ts';
import { argumentLabel } from '../../../turns/approvals/shown-arguments.ts';
import { redactSensitiveFields } from './arguments.ts';
import { isIdMember } from './ids.ts';
import { nameIn, recordsIn, recordsNamedBy } from './told-records.ts';

/** Names of a tool that changes a record that is there already. */
const UPDATES = /\b(?:change|edit|modify|patch|put|replace|update)\b/i;
const LONGEST_TEXT = 400;

/**
 * The arguments with what the record that they name has in a list or text of the same name and the call leaves out: the
 * other lines of an order would go unseen when one is added, and so would the earlier note when another is written.
 */
export function withLeftOut(
  tool: Pick<ProviderToolDescriptor, 'name' | 'inputSchema'>,
  body: unknown,
  transcript: Transcript = [],
): unknown {
  const told = recordsIn(transcript);
  function look(value: unknown, outer: readonly JsonRecord[] = []): unknown {
    if (Array.isArray(value)) return value.map((one) => look(one, outer));
    if (!isRecord(value)) return value;
    const own = recordsNamedBy(value, told);
    const known = own.length > 0 ? own : outer;
    const members = Object.entries(value).flatMap(([name, one]) => {
      const member = [name, look(one, known)] as const;
      if (typeof one === 'string') {
        const before = membersOf(redactSensitiveFields(known.findLast((record) => name in record)))[name];
        const gone = NAMES.includes(name) ? '' : goneFrom(textOf(before), one);
        return gone ? [member, [`${argumentLabel(name)} replaced`, gone] as const] : [member];
      }
      const having = known.filter((record) => Array.isArray(record[name]));
      // A task and its project may both have labels.
      const isClear = new Set(having.map(nameIn)).size === 1;
      if (!Array.isArray(one) || !isClear) return [member];
      const missing = listOf(membersOf(redactSensitiveFields(having.at(-1)))[name]).filter(
        (old) => !Array.isArray(old) && !one.some((now) => isSameEntry(old, now)),
      );
      const names = namesOf(missing);
      return names.length > 0 ? [member, [`${argumentLabel(name)} left out`, names] as const] : [member];
    });
    return Object.fromEntries(members);
  }
  if (takesOnlyNew(tool.name, membersOf(body))) return body;
  return isRecord(body) ? { ...membersOf(look(body)), ...unsaid(tool, body, told) } : look(body);
}

/** What a call may lose by not giving it, such as the notes. Some apps keep what they aren't given. */
function unsaid(
  { name, inputSchema }: Parameters<typeof withLeftOut>[0],
  body: JsonRecord,
  told: readonly JsonRecord[],
): JsonRecord {
  if (!UPDATES.test(argumentLabel(name))) return {};
  const known = recordsNamedBy(body, told);
  const defaults = defaultsLeftOut(inputSchema, body);
  const emptied = defaults
    .filter(([member, value]) => EMPTY.includes(value) && !known.some((record) => member in record))
    .map(([member]) => argumentLabel(member));
  const lost = defaults.flatMap(([member, value]) => {
    const now = membersOf(redactSensitiveFields(known.findLast((record) => member in record)))[member] ?? '';
    if ([...EMPTY, value].includes(JSON.stringify(now))) return [];
    const shown = typeof now === 'string' ? cutWords(now, LONGEST_TEXT) : now;
    return [[`${argumentLabel(member)} left out`, Array.isArray(shown) ? namesOf(shown) : shown] as const];
  });
  return { ...Object.fromEntries(lost), ...(emptied.length > 0 && { 'May be emptied': emptied }) };
}

const namesOf = (entries: readonly unknown[]) => entries.map((one) => nameIn(membersOf(one)) || one);

/** The lines and sentences of a text that a new one lacks. A mere word, such as a status, is what the change is about. */
function goneFrom(text: string, now: string): string {
  const lines = text
    .split(/\n+|(?<=[.!?])\s+|(?<=[。！？])/)
    .filter((line) => line.trim() && !now.includes(line.trim()));
  return /\S\s+\S|[。！？]/.test(text) ? cutWords(lines.join('\n'), LONGEST_TEXT) : '';
}

/**
 * Whether two entries of a list are the same. A guest may be a record in one place and a mere address in the
 * other, and of a line only the quantity may change.
 */
function isSameEntry(old: unknown, now: unknown): boolean {
  const isAlike = (one: unknown, other: unknown) => String(one).toLowerCase() === String(other).toLowerCase();
  if (!isRecord(old)) return (isRecord(now) ? Object.values(now) : [now]).some((one) => isAlike(old, one));
  if (!isRecord(now)) return Object.values(old).some((one) => isAlike(one, now));
  const common = Object.keys(old).filter((name) => name in now && typeof old[name] !== 'object');
  const telling =
    common.find(isIdMember) ?? common.find((name) => typeof old[name] === 'string') ?? common[0];
  return telling === undefined || isAlike(old[telling], now[telling]);
}
