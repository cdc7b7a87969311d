import { isRecord, type JsonRecord } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import { mapMembers } from './map-members.ts';

const FEWEST_ROWS = 4;
const BETWEEN = ' | ';
const LONGEST_CELL = 80;
/** The share of the rows that have the same, from which on it is told once. */
const USUAL = 0.9;

/** The facts with the lists that tools gave as tables. Nothing is lost, and a long list takes a third of the room. */
export function withTables<Facts>(facts: Facts): Facts;
export function withTables(facts: unknown): unknown {
  if (Array.isArray(facts)) return facts.map((item) => withTables(item));
  if (!isRecord(facts)) return facts;
  const isCall = typeof facts.tool === 'string' && 'result' in facts;
  return mapMembers(facts, (value, name) =>
    isCall && name === 'result' ? tablesIn(value) : withTables(value),
  );
}

function tablesIn(value: unknown): unknown {
  // Many tools give their JSON as a text. Reading would round a number with more digits, which may be an id.
  const isJson = typeof value === 'string' && /^\s*[[{]/.test(value) && !/[:,[]\s*-?\d{16}/.test(value);
  const read = isJson ? (parseJson(value) ?? value) : value;
  if (isRecord(read)) return mapMembers(read, tablesIn);
  if (!Array.isArray(read)) return read;
  return read.length >= FEWEST_ROWS && read.every(isRecord) ? tableOf(read) : read.map(tablesIn);
}

/** The names of the members stand once, and so does what nearly all records have alike. */
function tableOf(records: readonly JsonRecord[]): string {
  const rows = records.map((record) => new Map(cellsOf(record)));
  const columns = [...new Set(rows.flatMap((row) => [...row.keys()]))].map((name) => {
    const cells = rows.map((row) => row.get(name) ?? 'none');
    const [usual = []] = [...Map.groupBy(cells, (cell) => cell).values()].toSorted(
      (one, other) => other.length - one.length,
    );
    return { name, cells, usual: usual.length >= USUAL * rows.length ? usual[0] : undefined };
  });
  const alike = columns.filter(({ usual }) => usual !== undefined);
  const shown = columns.filter(({ cells, usual }) => cells.some((cell) => cell !== usual));
  return [
    `${rows.length} rows`,
    ...(alike.length > 0
      ? [
          `Where a row says nothing else: ${alike.map(({ name, usual }) => `${name}: ${usual}`).join(BETWEEN)}`,
        ]
      : []),
    shown.map(({ name }) => name).join(BETWEEN),
    ...rows.map((_, at) =>
      shown.map(({ cells, usual }) => (cells[at] === usual ? '' : cells[at])).join(BETWEEN),
    ),
  ].join('\n');
}

function cellsOf(record: JsonRecord, within = ''): (readonly [name: string, cell: string])[] {
  return Object.entries(record).flatMap(([name, value]) => {
    if (isRecord(value) && Object.keys(value).length > 0) return cellsOf(value, `${within}${name}.`);
    const isPlain = typeof value === 'string' && /^[^\n|]+$/.test(value);
    return [[`${within}${name}`, isPlain ? value : JSON.stringify(value)] as const];
  });
}

/** A table with only the beginnings of its longer texts, but whole ids and addresses. Null for any other text. */
export function withBriefCells(text: string): string | null {
  const lines = text.split('\n');
  if (lines.filter((line) => line.includes(BETWEEN)).length < FEWEST_ROWS) return null;
  const brief = (cell: string) =>
    cell.length > LONGEST_CELL && cell.includes(' ')
      ? `${cell.slice(0, LONGEST_CELL).toWellFormed()}…`
      : cell;
  return lines.map((line) => line.split(BETWEEN).map(brief).join(BETWEEN)).join('\n');
}
