import { isFilledText, isRecord, listOf, membersOf } from '#shared/checks.ts';
import type { NamedId, Transcript } from '#shared/providers/plan.ts';
import type { ShownField } from '#shared/turns/proposal.ts';
import { argumentLabel } from '../../../turns/approvals/shown-arguments.ts';
import { dataOfEntry } from './results.ts';

const MAX_DEPTH = 6;
const LONGEST_NAME = 100;
const ID = /(?:^| )(?:id|key|uuid|number)s?$/i;
const OWN_IDS = ['id', 'key', 'uuid', 'number'];
const NAMES = ['name', 'title', 'subject', 'summary', 'displayName', 'display_name', 'label'];

/**
 * What the ids in a call stand for, as the app has told it: now, or before the call that this one changes was shown.
 * Nobody can check a mere "3", and the planner may have taken the wrong one.
 */
export function namesOfIds(
  body: unknown,
  transcript: Transcript = [],
  before: readonly NamedId[] = [],
): readonly NamedId[] {
  const told = transcript.map(dataOfEntry);
  return Object.entries(membersOf(body)).flatMap(([argument, given]) => {
    if (!ID.test(argumentLabel(argument))) return [];
    return (Array.isArray(given) ? listOf(given) : [given]).flatMap((id) => {
      const name = nameOf(id, [argument, ...OWN_IDS], told) || before.find((one) => isSame(one.id, id))?.name;
      return name ? [{ id: String(id), name }] : [];
    });
  });
}

export function withNamesOfIds(
  fields: readonly ShownField[],
  body: unknown,
  named: readonly NamedId[],
): readonly ShownField[] {
  return fields.map((field) => {
    const [, given] =
      Object.entries(membersOf(body)).find(([name]) => argumentLabel(name) === field.label) ?? [];
    if (!ID.test(field.label)) return field;
    const names = [given].flat().flatMap((id) => named.find((one) => isSame(one.id, id))?.name ?? []);
    return names.length > 0
      ? { ...field, value: `${field.value} (${names.map((name) => `“${name}”`).join(', ')})` }
      : field;
  });
}

/** Nothing when records of different kinds have the same id. */
function nameOf(id: unknown, members: readonly string[], told: readonly unknown[]): string {
  const found = new Set<string>();
  function look(value: unknown, depth = 0): void {
    if (typeof value !== 'object' || value === null || depth > MAX_DEPTH) return;
    if (isRecord(value) && members.some((member) => isSame(value[member], id))) {
      const name = NAMES.map((member) => value[member]).find((name) => isFilledText(name));
      if (name) found.add(name.trim().slice(0, LONGEST_NAME));
    }
    for (const member of Object.values(value)) look(member, depth + 1);
  }
  for (const data of told) look(data);
  return found.size === 1 ? [...found].join('') : '';
}

const isSame = (value: unknown, id: unknown) =>
  ['string', 'number'].includes(typeof value) && value !== '' && String(value) === String(id);
