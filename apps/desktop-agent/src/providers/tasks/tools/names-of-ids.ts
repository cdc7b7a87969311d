import { cutWords } from '#shared/ai/told-words.ts';
import { isFilledText, isRecord, type JsonRecord, listOf, membersOf } from '#shared/checks.ts';
import type { NamedId, Transcript } from '#shared/providers/plan.ts';
import type { ShownField } from '#shared/turns/proposal.ts';
import { argumentLabel, shownArguments } from '../../../turns/approvals/shown-arguments.ts';
import { redactSensitiveFields } from './arguments.ts';
import { dataOfEntry } from './results.ts';

const MAX_DEPTH = 6;
const LONGEST_NAME = 100;
const MOST_DIFFERENCES = 2;
const LONGEST_RECORD = 2000;
const MOST_RECORDS = 4;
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
      return named(id, [argument, ...OWN_IDS], told) ?? before.find((one) => isSame(one.id, id)) ?? [];
    });
  });
}

export function withNamesOfIds(
  fields: readonly ShownField[],
  body: unknown,
  known: readonly NamedId[],
): readonly ShownField[] {
  return fields.map((field) => {
    const [, given] =
      Object.entries(membersOf(body)).find(([name]) => argumentLabel(name) === field.label) ?? [];
    if (!ID.test(field.label)) return field;
    const names = [given].flat().flatMap((id) => {
      const { name, apart } = known.find((one) => isSame(one.id, id)) ?? {};
      return name ? [[`“${name}”`, apart].filter(Boolean).join(' – ')] : [];
    });
    return names.length > 0 ? { ...field, value: `${field.value} (${names.join(', ')})` } : field;
  });
}

/** Nothing when records of different kinds have the same id. */
function named(id: unknown, members: readonly string[], told: readonly unknown[]): NamedId | undefined {
  const meant = recordsOf(id, members, told).filter(nameIn);
  const [name, ...others] = new Set(meant.map(nameIn));
  if (!name || others.length > 0) return undefined;
  const namesakes = recordsIn(told).filter(
    (record) =>
      nameIn(record) === name && !meant.includes(record) && OWN_IDS.some((member) => member in record),
  );
  const apart = differences(meant, namesakes);
  return { id: String(id), name, ...(apart && { apart }) };
}

function nameIn(record: JsonRecord): string {
  const name = NAMES.map((member) => record[member]).find((name) => isFilledText(name));
  return name ? name.trim().slice(0, LONGEST_NAME) : '';
}

/** The first things, other than an id, that the app tells otherwise of those that have the same name. */
function differences(meant: readonly JsonRecord[], namesakes: readonly JsonRecord[]): string {
  // What was told last is how it stands.
  const own = fieldsOf(Object.assign({}, ...meant));
  const others = namesakes.map(fieldsOf);
  return own
    .filter((field) => others.some((other) => !other.includes(field)))
    .slice(0, MOST_DIFFERENCES)
    .map((field) => cutWords(field, LONGEST_NAME))
    .join('; ');
}

const fieldsOf = (record: JsonRecord) =>
  shownArguments(redactSensitiveFields(record))
    .fields.filter(({ label }) => !ID.test(label))
    .map(({ label, value }) => `${label}: ${value}`.replace(/\s+/g, ' '));

const recordsOf = (id: unknown, members: readonly string[], told: readonly unknown[]) =>
  recordsIn(told).filter((record) => members.some((member) => isSame(record[member], id)));

function recordsIn(told: readonly unknown[]): JsonRecord[] {
  const found: JsonRecord[] = [];
  function look(value: unknown, depth = 0): void {
    if (typeof value !== 'object' || value === null || depth > MAX_DEPTH) return;
    if (isRecord(value)) found.push(value);
    for (const member of Object.values(value)) look(member, depth + 1);
  }
  for (const data of told) look(data);
  return found;
}

/**
 * The records whose ids a call names, as the app told them before it, each as JSON. Whoever wants one back that was
 * deleted or changed can have it only from this.
 */
export function recordsBefore(body: unknown, transcript: Transcript = []): string[] {
  const told = transcript.map(dataOfEntry);
  return namesOfIds(body, transcript)
    .slice(0, MOST_RECORDS)
    .flatMap(({ id }) => {
      // A list tells less of each than the record itself, and what was read last is true.
      const [known] = recordsOf(id, OWN_IDS, told)
        .toReversed()
        .toSorted((one, other) => Object.keys(other).length - Object.keys(one).length);
      return known ? recordInShort(membersOf(redactSensitiveFields(known))) : [];
    });
}

/** Without its longest members where there is no room for all: half a text would be put back as if it were all of it. */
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

const isSame = (value: unknown, id: unknown) =>
  ['string', 'number'].includes(typeof value) && value !== '' && String(value) === String(id);
