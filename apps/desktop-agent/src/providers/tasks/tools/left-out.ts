import { isRecord, type JsonRecord, listOf, membersOf } from '#shared/checks.ts';
import type { Transcript } from '#shared/providers/plan.ts';
import { argumentLabel } from '../../../turns/approvals/shown-arguments.ts';
import { redactSensitiveFields } from './arguments.ts';
import { idsIn, isIdMember, OWN_IDS } from './ids.ts';
import { nameIn, ownRecords, recordsIn } from './told-records.ts';

/**
 * Names of a tool that takes a list as it shall be from then on. One that adds, sends or removes takes only
 * what is new or goes.
 */
const REPLACES = /\b(?:change|edit|modify|patch|put|replace|save|set|update|upsert|write)\b/i;

/**
 * The arguments with what the record that they name has in a list of the same name and the call leaves out: the other
 * lines of an order would go unseen when one is added.
 */
export function withLeftOut(tool: string, body: unknown, transcript: Transcript = []): unknown {
  const told = recordsIn(transcript);
  function look(value: unknown, outer: readonly JsonRecord[] = []): unknown {
    if (Array.isArray(value)) return value.map((one) => look(one, outer));
    if (!isRecord(value)) return value;
    const plain = Object.entries(value).filter(([, one]) => typeof one !== 'object');
    const ids = idsIn(Object.fromEntries(plain));
    const ownIds = ids.filter(([, member]) => OWN_IDS.includes(member));
    const own = (ownIds.length > 0 ? ownIds : ids).flatMap((id) => ownRecords(id, told));
    const known = own.length > 0 ? own : outer;
    const members = Object.entries(value).flatMap(([name, one]) => {
      const member = [name, look(one, known)] as const;
      const having = known.filter((record) => Array.isArray(record[name]));
      // A task and its project may both have labels.
      const isClear = new Set(having.map(nameIn)).size === 1;
      if (!Array.isArray(one) || !isClear) return [member];
      const missing = listOf(membersOf(redactSensitiveFields(having.at(-1)))[name]).filter(
        (old) => !Array.isArray(old) && !one.some((now) => isSameEntry(old, now)),
      );
      const names = missing.map((old) => nameIn(membersOf(old)) || old);
      return names.length > 0 ? [member, [`${argumentLabel(name)} left out`, names] as const] : [member];
    });
    return Object.fromEntries(members);
  }
  return REPLACES.test(argumentLabel(tool)) ? look(body) : body;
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
