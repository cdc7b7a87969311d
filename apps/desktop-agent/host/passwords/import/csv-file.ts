// Reads the files in which password managers export what they keep.
import { open } from 'node:fs/promises';

import { codedError } from '#shared/coded-error.ts';
import { MOST_RECORDS } from '../records.ts';

/** A login as it stands in the file. */
export interface ImportedLogin {
  /** Any address. */
  readonly origin: string;
  readonly username: string;
  readonly password: string;
}

export const MAX_CSV_BYTES = 16 * 1024 * 1024;
export const MAX_CSV_COLUMNS = 64;
export const MAX_CSV_FIELD_CHARACTERS = 64 * 1024;
/** The most rows that are read. The header is one of them. */
const MOST_ROWS = MOST_RECORDS + 1;

/** A cell, in quotes (with each quote inside doubled) or without any, and what ends it. */
const CELL = /(?:"([^"]*(?:""[^"]*)*)"|([^",\r\n]*))(,|\r\n|\r|\n|$)/y;

export async function readPasswordCsvFile(path: string): Promise<string> {
  const file = await open(path, 'r');
  // One byte more shows that the file has grown meanwhile.
  const buffer = Buffer.alloc(MAX_CSV_BYTES + 1);
  try {
    const { size } = await file.stat().then((found) => (found.isFile() ? found : { size: Infinity }));
    let length = 0;
    while (size <= MAX_CSV_BYTES && length < buffer.length) {
      const { bytesRead } = await file.read(buffer, length, buffer.length - length, null);
      if (bytesRead === 0) return buffer.toString('utf8', 0, length);
      length += bytesRead;
    }
    throw new Error('CSV limit');
  } finally {
    // Nobody's passwords stay behind in memory that is used again.
    buffer.fill(0);
    await file.close();
  }
}

/** Fails unless every row can be read: a shifted cell would give somebody's password to another account. */
export function parsePasswordCsv(text: string): ImportedLogin[] {
  if (Buffer.byteLength(text) > MAX_CSV_BYTES) throw new Error('CSV limit');
  const [header = [], ...rows] = readRows(text.replace(/^\uFEFF/, ''));
  const names = header.map((name) => name.toLowerCase());
  const columns = ['url', 'username', 'password'].map((name) => {
    const column = names.indexOf(name);
    if (column < 0 || column !== names.lastIndexOf(name)) throw new Error('Invalid CSV header');
    return column;
  });
  return rows.map((row) => {
    if (row.length !== header.length) throw new Error('Invalid CSV row');
    const [origin = '', username = '', password = ''] = columns.map((column) => row[column]);
    return { origin, username, password };
  });
}

/** The rows of a file, without the empty ones. */
function readRows(text: string): string[][] {
  const cell = new RegExp(CELL);
  const rows: string[][] = [];
  let row: string[] = [];
  while (cell.lastIndex < text.length || row.length > 0) {
    const [, quoted, plain = '', end] = cell.exec(text) ?? malformed();
    const value = quoted?.replaceAll('""', '"') ?? plain;
    if (row.length === MAX_CSV_COLUMNS) throw codedError('CSV_COLUMNS_LIMIT', 'CSV columns limit');
    if (value.length > MAX_CSV_FIELD_CHARACTERS) throw codedError('CSV_FIELD_LIMIT', 'CSV field limit');
    row.push(value);
    if (end === ',') continue;
    if (row.some((each) => each !== '')) rows.push(row);
    if (rows.length > MOST_ROWS) throw new Error('CSV limit');
    row = [];
  }
  return rows;
}

function malformed(): never {
  throw new Error('Malformed CSV');
}
