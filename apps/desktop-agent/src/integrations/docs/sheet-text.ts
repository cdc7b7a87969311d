// The rows of a worksheet: where they are, how they are parsed, and how the planner is shown them.
import { textOf } from '#shared/checks.ts';
import { GOOGLE } from '../google/addresses.ts';

export type SheetRows = readonly (readonly string[])[];

export interface SpreadsheetReference {
  readonly spreadsheetId: string;
  /** Null where the address names no worksheet. */
  readonly sheetId: number | null;
  readonly exportUrl: string;
}

export function googleSheetsSpreadsheetReference(value: unknown): SpreadsheetReference | null {
  const url = URL.parse(textOf(value));
  const [path, spreadsheetId] = /^\/spreadsheets\/(?:u\/\d+\/)?d\/([\w-]+)/i.exec(url?.pathname ?? '') ?? [];
  if (url?.hostname !== GOOGLE.docsHost || !spreadsheetId) return null;
  const gid = url.searchParams.get('gid') || new URLSearchParams(url.hash.slice(1)).get('gid') || '';
  const sheetId = /^\d+$/.test(gid) ? Number(gid) : null;
  return { spreadsheetId, sheetId, exportUrl: `${url.origin}${path}/export?format=csv&gid=${sheetId ?? 0}` };
}

/** Parses CSV, or with a tab what a copied sheet puts on the clipboard. */
export function parseDelimited(text: string, delimiter: ',' | '\t'): string[][] {
  const rows: string[][] = [];
  let row: string[] = [];
  let cell = '';
  // A quote opens a quoted part only where a cell begins: 5" is a size.
  const pieces = new RegExp(`(?<=^|[${delimiter}\\n])"((?:[^"]|"")*)"|[^${delimiter}\\r\\n]+|[^]`, 'g');
  for (const [piece, quoted] of text.replace(/^\uFEFF/, '').matchAll(pieces)) {
    if (piece === delimiter || piece === '\n') {
      row.push(cell);
      cell = '';
    } else if (piece !== '\r') cell += quoted?.replaceAll('""', '"') ?? piece;
    if (piece === '\n') {
      rows.push(row);
      row = [];
    }
  }
  return row.length > 0 || cell || rows.length === 0 ? [...rows, [...row, cell]] : rows;
}

/** A, B … Z, AA for the columns from 0 on. */
export function columnName(index: number): string {
  return (index < 26 ? '' : columnName(Math.floor(index / 26) - 1)) + String.fromCharCode(65 + (index % 26));
}

/** A line for each row that holds something, its cells under their addresses. */
export function googleSheetTextFromRows(rows: SheetRows, source: string): string {
  const printable = (cell: string) =>
    cell
      .replace(/\r\n?|\n/g, '\\n')
      .replaceAll('\t', ' ')
      .trim();
  const lines = rows
    .map((row, at) =>
      row
        .map(printable)
        .flatMap((cell, column) => (cell ? `${columnName(column)}${at + 1}: ${cell}` : []))
        .join(' | '),
    )
    .filter(Boolean);
  if (lines.length === 0) return '';
  const size = `${rows.length} rows x ${widthOf(rows)} columns`;
  return [`Active worksheet ${source}: ${size}; ${lines.length} populated rows.`, ...lines].join('\n');
}

export const widthOf = (rows: SheetRows) => rows.reduce((widest, row) => Math.max(widest, row.length), 0);
