// Secrets in tables: what a column is called tells what all of its cells are.
import { NAMES, SECRET_NAMES } from './secret-names.ts';
import { isRemark, looksSecret } from './secret-words.ts';

type Mask = (secret: string) => string;

export const maskTables = (text: string, mask: Mask): string =>
  [maskExports, maskColumns, maskSnapshotColumns].reduce((left, maskTable) => maskTable(left, mask), text);

const SECRET_COLUMN = new RegExp(`^(?:${SECRET_NAMES})$`, 'i');

/** "name,url,username,password", as browsers and password managers export. A sentence has blanks behind its commas. */
const EXPORT_HEADER = /^[^,;\n]{1,60}([,;])[^\s,;][^,;\n]{0,40}(?:\1[^\s,;][^,;\n]{0,40}){0,30}$/gm;
const PASSWORD_COLUMN = new RegExp(`^(?:${NAMES.password})$`, 'i');
const isToldBelow = (name: string, value: string) =>
  SECRET_COLUMN.test(name) &&
  !value.includes('[redacted') &&
  (looksSecret(value) || (PASSWORD_COLUMN.test(name) && !isRemark(value)));

/** A plain word below "Password". In the first column stand names, as in a table of settings. */
const isPlainBelow = (name: string, column: number, value: string) =>
  column > 0 && PASSWORD_COLUMN.test(name) && /^\p{L}{5,}$/u.test(value) && !isRemark(value);

function maskExports(text: string, mask: Mask): string {
  let masked = '';
  let done = 0;
  for (const { 0: header, 1: sign = '', index } of text.matchAll(EXPORT_HEADER)) {
    // Of "login_password" the last word counts.
    const names = header.split(sign).map((name) => /[^\s":._]*(?=["\s]*$)/.exec(name)?.[0] ?? '');
    if (index < done || !names.some((name) => SECRET_COLUMN.test(name))) continue;
    const cell = String.raw`("(?:[^"]|""){0,2000}"|[^"\r\n${sign}]*)`;
    const row = new RegExp(String.raw`\r?\n${names.map(() => cell).join(sign)}(?=\r?\n|$)`, 'dy');
    row.lastIndex = index + header.trimEnd().length;
    for (let found = row.exec(text); found; found = row.exec(text)) {
      for (const [column, name] of names.entries()) {
        const [start = 0, end = 0] = found.indices?.[column + 1] ?? [];
        const value = text.slice(start, end).replace(/^[\s"]+|[\s"]+$/g, '');
        if (!isToldBelow(name, value)) continue;
        const at = text.indexOf(value, start);
        masked += text.slice(done, at) + mask(value);
        done = at + value.length;
      }
    }
  }
  return masked + text.slice(done);
}

function maskColumns(text: string, mask: Mask): string {
  if (!/[\t|]/.test(text)) return text;
  let columns: readonly number[] = [];
  let header: readonly string[] = [];
  return text
    .split('\n')
    .map((line) => {
      const cells = line.split(/([\t|])/);
      if (cells.length === 1) {
        if (line.trim()) [columns, header] = [[], []];
        return line;
      }
      const titles = cells.map((cell) => cell.replace(/[\s*]+/g, ' ').trim());
      const names = titles.flatMap((title, at) => (SECRET_COLUMN.test(title) ? at : []));
      const first = titles.findIndex((title) => /[^|]/.test(title));
      if (header.length === 0) header = titles;
      if (names.length > 0) {
        columns = cells.some((cell) => looksSecret(cell.trim())) ? [] : names;
        return line;
      }
      for (const at of columns) {
        const cell = cells[at]?.trim() ?? '';
        if (/\s/.test(cell)) continue;
        if (looksSecret(cell) || isPlainBelow(header[at] ?? '', at - first, cell))
          cells[at] = cells[at]!.replace(cell, () => mask(cell));
      }
      return cells.join('');
    })
    .join('\n');
}

/** The same in a snapshot: `- columnheader "Password"`, and in the rows below it `- cell "hunter2"`. */
function maskSnapshotColumns(text: string, mask: Mask): string {
  if (!text.includes('- columnheader "')) return text;
  const columns = new Map<number, string>();
  let column = 0;
  return text.replace(
    /^([ \t]*- (table|row|columnheader|rowheader|cell|gridcell)\b(?: "))?([^"\n]*)/gm,
    (line, lead, role, name) => {
      const [, part = role] = /^[ \t]*- (table|row)\b/.exec(line) ?? [];
      if (part === 'table') columns.clear();
      if (part === 'table' || part === 'row') column = 0;
      else if (part) column += 1;
      if (part === 'columnheader' && SECRET_COLUMN.test(name)) columns.set(column, name);
      const isSecret =
        /cell/.test(part ?? '') &&
        columns.has(column) &&
        !/\s/.test(name) &&
        (looksSecret(name) || isPlainBelow(columns.get(column) ?? '', column - 1, name));
      return isSecret ? lead + mask(name) : line;
    },
  );
}
