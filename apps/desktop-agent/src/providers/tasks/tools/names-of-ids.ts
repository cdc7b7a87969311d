import { cutWords } from '#shared/ai/told-words.ts';
import { isFilledText, type JsonRecord } from '#shared/checks.ts';
import type { NamedId, Transcript } from '#shared/providers/plan.ts';
import { shownArguments } from '../../../turns/approvals/shown-arguments.ts';
import { redactSensitiveFields } from './arguments.ts';
import { ID, idsIn, isIdMember, isSame, mapIds, OWN_IDS } from './ids.ts';
import {
  kindOf,
  LONGEST_NAME,
  lineOf,
  linesIn,
  nameIn,
  OWN_ID_LINE,
  ownRecords,
  recordsIn,
  recordsOf,
} from './told-records.ts';

const MOST_DIFFERENCES = 2;
/** How many members are told of a record without a name: who, what and when. */
const MOST_TOLD = 4;
const MOST_COMPARED = 50;

/**
 * What the ids in a call stand for, as the app has told it: now, or before the call that this one changes was shown.
 * Nobody can check a mere "3", and the planner may have taken the wrong one.
 */
export function namesOfIds(
  body: unknown,
  transcript: Transcript = [],
  before: readonly NamedId[] = [],
): readonly NamedId[] {
  const told = recordsIn(transcript);
  const lines = linesIn(transcript);
  const ids = idsIn(body);
  // The other ids of a record that the call names by its own stand for something else, such as its list.
  const byOwnId = new Set(ids.flatMap((id) => ownRecords(id, told)));
  const others = told.filter((record) => !byOwnId.has(record));
  return ids.flatMap(([id, member]) => {
    const own = ownRecords([id, member], told);
    const meant = [...(isIdMember(member) ? recordsOf(id, [member], others) : []), ...own].filter(nameIn);
    const known = named(id, meant, told) ?? before.find((one) => isSame(one.of, id));
    if (known || meant.length > 0) return known ?? [];
    // A page of a list has a number, too.
    const isRecordOfId = (record: JsonRecord) => member === 'number' || !isSame(record.number, id);
    const line = own.length === 0 ? lineOf([id, member], lines) : '';
    return nameless(id, own.filter(isRecordOfId), told) ?? namedByLine(id, line) ?? [];
  });
}

/**
 * Whether what the planner says of a call names another record than its ids do. The person would approve the one by its
 * name, and the other would be changed.
 */
export function namesAnother(
  summary: string,
  body: unknown,
  known: readonly NamedId[],
  transcript: Transcript = [],
): boolean {
  const said = summary.toLowerCase();
  const wordsOf = (name: string) => name.toLowerCase().match(/[\p{L}\p{N}]{4,}/gu) ?? [name.toLowerCase()];
  const isMeant = ({ name, apart = '' }: NamedId) =>
    wordsOf(name || apart).some((word) => said.includes(word));
  if (known.length === 0 || known.some(isMeant)) return false;
  // A new record may be called like an old one.
  const own = JSON.stringify(body).toLowerCase();
  const isSaid = (word: string) => word.length > 2 && said.includes(word) && !own.includes(word);
  return recordsIn(transcript).some((record) => {
    const name = nameIn(record).toLowerCase();
    // What has no name is called by a word of what it says.
    const texts = known.every((one) => one.name)
      ? []
      : Object.values(record).filter((one) => isFilledText(one));
    return name ? isSaid(name) : texts.flatMap(wordsOf).some(isSaid);
  });
}

/** The arguments with the name of each id beside it. */
export function withNamesOfIds(body: unknown, known: readonly NamedId[]): unknown {
  return mapIds(body, (id) => {
    const { name, apart } = known.find((one) => isSame(one.of, id)) ?? {};
    const told = [name && `“${name}”`, apart].filter(Boolean).join(' – ');
    return told ? `${id} (${told})` : id;
  });
}

/** The name of what an id stands for. Nothing when records of different kinds have the same one. */
function named(id: unknown, meant: readonly JsonRecord[], told: readonly JsonRecord[]): NamedId | undefined {
  const [name, ...others] = new Set(meant.map(nameIn));
  if (!name || others.length > 0) return undefined;
  const namesakes = told.filter(
    (record) =>
      nameIn(record) === name && !meant.includes(record) && OWN_IDS.some((member) => member in record),
  );
  const apart = differences(meant, namesakes);
  return { of: String(id), name, ...(apart && { apart }) };
}

/**
 * What tells a record without a name. A trip or a payment has none: it is known by what it says otherwise
 * than those beside it.
 */
function nameless(id: unknown, own: readonly JsonRecord[], told: readonly JsonRecord[]): NamedId | undefined {
  const [kind, ...others] = new Set(own.map(kindOf));
  if (!kind || others.length > 0) return undefined;
  const beside = told.filter((record) => !own.includes(record) && kindOf(record) === kind);
  // It may begin with its id, by another name.
  const rest = own.map((record) => {
    const [first, ...more] = Object.entries(record);
    return Object.fromEntries(isSame(first?.[1], id) ? more : [first!, ...more]);
  });
  const apart = differences(rest, beside.length > 0 ? beside.slice(0, MOST_COMPARED) : [{}], MOST_TOLD);
  return apart ? { of: String(id), name: '', apart } : undefined;
}

function namedByLine(id: unknown, line: string): NamedId | undefined {
  const cells = line
    .split(/\s*[|\t]\s*|\s+—\s+|\s{2,}/)
    .filter((cell) => cell && !isSame(cell, id) && !OWN_ID_LINE.test(cell));
  return line ? { of: String(id), name: '', apart: cutWords(cells.join('; '), LONGEST_NAME) } : undefined;
}

/** The first things, other than an id, that the app tells otherwise of those that have the same name. */
function differences(
  meant: readonly JsonRecord[],
  namesakes: readonly JsonRecord[],
  most = MOST_DIFFERENCES,
): string {
  // What was told last is how it stands.
  const own = fieldsOf(Object.assign({}, ...meant));
  const others = namesakes.map(fieldsOf);
  return own
    .filter((field) => others.some((other) => !other.includes(field)))
    .slice(0, most)
    .map((field) => cutWords(field, LONGEST_NAME))
    .join('; ');
}

const fieldsOf = (record: JsonRecord) =>
  shownArguments(redactSensitiveFields(record))
    .fields.filter(({ label }) => !ID.test(label))
    .map(({ label, value }) => `${label}: ${value}`.replace(/\s+/g, ' '));
