import { isFilledText, isRecord, listOf, membersOf } from '#shared/checks.ts';
import type { Transcript } from '#shared/providers/plan.ts';
import type { ShownField } from '#shared/turns/proposal.ts';
import { argumentLabel } from '../../../turns/approvals/shown-arguments.ts';
import { dataOfEntry } from './results.ts';

const MAX_DEPTH = 6;
const LONGEST_NAME = 100;
const ID = /(?:^| )(?:id|key|uuid|number)s?$/i;
const OWN_IDS = ['id', 'key', 'uuid', 'number'];
const NAMES = ['name', 'title', 'subject', 'summary', 'displayName', 'display_name', 'label'];

/**
 * The fields of a call with what each id stands for, as the app has told it before. Nobody can check a mere "3", and the
 * planner may have taken the wrong one.
 */
export function withNamesOfIds(
  fields: readonly ShownField[],
  body: unknown,
  transcript: Transcript = [],
): readonly ShownField[] {
  return fields.map((field) => {
    const [argument, given] =
      Object.entries(membersOf(body)).find(([name]) => argumentLabel(name) === field.label) ?? [];
    if (!argument || !ID.test(field.label)) return field;
    const ids = Array.isArray(given) ? listOf(given) : [given];
    const names = ids.map((id) => nameOf(id, [argument, ...OWN_IDS], transcript)).filter(Boolean);
    return names.length > 0 ? { ...field, value: `${field.value} (${names.join(', ')})` } : field;
  });
}

/** Nothing when records of different kinds have the same id. */
function nameOf(id: unknown, members: readonly string[], transcript: Transcript): string {
  const found = new Set<string>();
  function look(value: unknown, depth = 0): void {
    if (typeof value !== 'object' || value === null || depth > MAX_DEPTH) return;
    if (isRecord(value) && members.some((member) => isSame(value[member], id))) {
      const name = NAMES.map((member) => value[member]).find((name) => isFilledText(name));
      if (name) found.add(`“${name.trim().slice(0, LONGEST_NAME)}”`);
    }
    for (const member of Object.values(value)) look(member, depth + 1);
  }
  for (const entry of transcript) look(dataOfEntry(entry));
  return found.size === 1 ? [...found].join('') : '';
}

const isSame = (value: unknown, id: unknown) =>
  ['string', 'number'].includes(typeof value) && value !== '' && String(value) === String(id);
