// Secrets in tables and lists of values: what a column is called tells what all of its cells are, and a name at the
// beginning of a line what stands beside it.
import type { Mask } from './mask.ts';
import { OTHER_LABEL } from './named-secrets.ts';
import { NAMES, nameOf, SECRET_NAMES } from './secret-names.ts';
import { isCode, isRemark, looksChosen, looksSecret, phraseIn } from './secret-words.ts';

export const maskTables = (text: string, mask: Mask): string =>
  [maskCodes, maskBeside, maskExports, maskColumns, maskSnapshotColumns, maskLoginRows].reduce(
    (left, maskTable) => maskTable(left, mask),
    text,
  );

const WORD_NAMES = [NAMES.password, NAMES.phrase, NAMES.wifi, NAMES.network].join('|');
const SECRET_COLUMN = new RegExp(`^${nameOf(SECRET_NAMES)}$`, 'iu');
const PASSWORD_COLUMN = new RegExp(`^${nameOf(WORD_NAMES)}$`, 'iu');
/** What else stands beside "Password": the name of the next column, or what can be done with it. */
const OTHER_CELL =
  /^(?:user(?:name)?|login|name|e-?mail|url|(?:web)?site|service|account|host|server|network|notes?|comments?|price|type|value|date|created|updated?|status|role|group|phone|address|edit|manage|view|copy|show|hide|submit|cancel|continue|repeat|revoke|rotate|verify|none|benutzer(?:name)?|seite|dienst|konto|notiz(?:en)?|preis|wert|datum|anzeigen|bearbeiten|keine?s?)$/i;
/** The name of a column beside which one called "pass" has passwords. Alone it may be for the train. */
const LOGIN_COLUMN = /(?:^|[ :])(?:user(?:[ _-]?name)?|log-?in|e-?mail|(?:web)?site|url)$/i;
const withPasswords = (names: readonly string[]) =>
  names.some((name) => LOGIN_COLUMN.test(name))
    ? names.map((name) => name.replace(/^pass$/i, 'password'))
    : names;
const isColumnName = (cell: string) => OTHER_CELL.test(cell) || SECRET_COLUMN.test(cell);

const ATTRIBUTES = String.raw`(?: \[[^\]\n]{1,40}\])*`;
/**
 * A name of a secret at the beginning of a line, and what stands beside it: behind a tab, a bar, the comma of a file, a dash
 * that is none of a title, in the next cell of a snapshot.
 */
const BESIDE = new RegExp(
  [
    String.raw`^([ \t|*"]*(?:- (?:(?:grid)?cell|rowheader) ")?(?<name>${nameOf([WORD_NAMES, NAMES.codes, NAMES.key, NAMES.digits].join('|'))})`,
    String.raw`(?:[ *"]*[\t|][ \t*"]*|"?[,;]"?|[ \t]+[–—][ \t]+(?<dash>)`,
    String.raw`|"${ATTRIBUTES}:?(?:\n[ \t]*- (?!(?:grid)?cell|row)[^\n]{0,200}){0,3}\n[ \t]*- (?:grid)?cell "))`,
    String.raw`(?<value>[^\s"|,;*][^"|,;*\t\n\r]{2,62}[^\s"|,;*])(?=[ *"]*(?:[\t|,;\n\r]|$)|"${ATTRIBUTES}:?[ \t]*(?:\n|$))`,
  ].join(''),
  'gimu',
);

const maskBeside = (text: string, mask: Mask): string =>
  text.replace(BESIDE, (whole, lead: string, ...rest) => {
    const { name = '', value = '', dash }: Record<string, string | undefined> = rest.at(-1);
    // "Password – Wikipedia"
    if (dash !== undefined && !/^(?:\p{Ll}|\S*\d)/u.test(value)) return whole;
    if (isRemark(value) || isCode(value) || isColumnName(value)) return whole;
    const isWord = /^\p{L}+(?:-\p{L}+)*$/u.test(value) || phraseIn(value) === value;
    const isSecret = (isWord && PASSWORD_COLUMN.test(name)) || (!/\s/.test(value) && looksSecret(value));
    return isSecret ? lead + mask(value) : whole;
  });

/** "5520 1187", "8f3k-29dk", "8f3k29dk", and few without a digit: "kfqz-wxyt" */
const BACKUP_CODE = String.raw`(?:\d{4} \d{4}|\d{3} \d{3}|(?:(?=[a-z-]*\d)[a-z\d]{4,6}|[a-z]{4}(?=-[a-z]{4}\b)|[a-z]{5}(?=-[a-z]{5}\b))(?:-[a-z\d]{4,6})+|(?=[a-z]*\d)[a-z\d]{6,16})(?![\w-]|[.,:/]\d)`;
const BACKUP_CODES = String.raw`(?<codes>${BACKUP_CODE}(?:[ \t,;|]+(?:(?:and|und) )?${BACKUP_CODE})*)`;
const NAMES_CODES = new RegExp(
  String.raw`(?:${NAMES.codes})(?!\p{L})(?:[^:\d]{0,40}:)?\s*${BACKUP_CODES}?`,
  'diu',
);
/** A line that says nothing else, but perhaps the code's number and whether it was used */
const CODES_ALONE = new RegExp(
  String.raw`^[ \t]*(?:- [a-z]+${ATTRIBUTES}:?[ \t]+)?["']?(?:[*•-][ \t]+|\d\d?[.)]?[ \t]+)?${BACKUP_CODES}(?:[ \t]+(?:not |un)?(?:used|benutzt|verwendet))?["']?${ATTRIBUTES}:?\s*$`,
  'diu',
);
/** How far below their name the codes may begin. What is told of them may stand in between. */
const CODES_REACH = 300;

/** Codes for whoever has lost the phone, behind or below what calls them so. They may be digits alone. */
function maskCodes(text: string, mask: Mask): string {
  let end = 0;
  return text.replace(/.+/g, (line, at: number) => {
    const found = NAMES_CODES.exec(line) ?? (at < end ? CODES_ALONE.exec(line) : null);
    if (found) end = at + line.length + CODES_REACH;
    else if (at < end && OTHER_LABEL.test(line)) end = 0;
    const [from, to] = found?.indices?.groups?.codes ?? [0, 0];
    const codes = line.slice(from, to).replace(new RegExp(BACKUP_CODE, 'gi'), mask);
    return line.slice(0, from) + codes + line.slice(to);
  });
}

/** "name,url,username,password", as browsers and password managers export. A sentence has blanks behind its commas. */
const EXPORT_HEADER = /^[^,;\n]{1,60}([,;])[^\s,;][^,;\n]{0,40}(?:\1[^\s,;][^,;\n]{0,40}){0,30}$/gm;
const isToldBelow = (name: string, value: string) =>
  SECRET_COLUMN.test(name) &&
  !value.includes('[redacted') &&
  (looksSecret(value) || (PASSWORD_COLUMN.test(name) && !isRemark(value)));

/**
 * Whether a cell is a plain word below "Password". In the first column stand names, as in a table of
 * settings.
 */
const isPlainBelow = (name: string, column: number, value: string) =>
  column > 0 &&
  PASSWORD_COLUMN.test(name) &&
  /^\p{L}{5,}$/u.test(value) &&
  !isRemark(value) &&
  !OTHER_CELL.test(value);

/** Whether a line names the columns. Such a one has nothing but names. */
const isHeader = (cells: readonly string[]) =>
  !cells.some((cell) => /^["\s]*\d+["\s]*$|\[redacted/.test(cell) || looksSecret(cell.trim()));
const columnsIn = (line: string, sign: string) =>
  line.replace(/"[^"]*"/g, '').split(new RegExp(`${sign}(?! )`)).length;

function maskExports(text: string, mask: Mask): string {
  let masked = '';
  let done = 0;
  for (const { 0: header, 1: sign = '', index } of text.matchAll(EXPORT_HEADER)) {
    // Of "login_password" the last word counts.
    const names = withPasswords(
      header.split(sign).map((name) => /[^":._]*(?=["\s]*$)/.exec(name)?.[0] ?? ''),
    );
    if (index < done || !names.some((name) => SECRET_COLUMN.test(name))) continue;
    const [above = ''] = /[^\n]*(?=\n$)/.exec(text.slice(Math.max(0, index - 500), index)) ?? [];
    if (!isHeader(header.split(sign)) || columnsIn(above, sign) === names.length) continue;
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
      const titles = withPasswords(cells.map((cell) => cell.replace(/[\s*]+/g, ' ').trim()));
      const names = titles.flatMap((title, at) => (SECRET_COLUMN.test(title) ? at : []));
      const first = titles.findIndex((title) => /[^|]/.test(title));
      const filled = titles.filter((title) => /[^|]/.test(title));
      // Above it may stand what the whole table is called, or another table.
      const isFirst = header.length !== titles.length && filled.length > 1;
      if (
        isFirst ||
        (names.length > 0 && filled.every(isColumnName) && filled.some((title) => OTHER_CELL.test(title)))
      ) {
        header = titles;
        columns = isHeader(cells) ? names : [];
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
  const titles = withPasswords(
    Array.from(text.matchAll(/^[ \t]*- columnheader "([^"\n]*)/gm), ([, title = '']) => title),
  ).values();
  const columns = new Map<number, string>();
  let column = 0;
  return text.replace(
    /^([ \t]*- (table|row|columnheader|rowheader|cell|gridcell)\b(?: "))?([^"\n]*)/gm,
    (line, lead, role, name) => {
      const [, part = role] = /^[ \t]*- (table|row)\b/.exec(line) ?? [];
      if (part === 'table') columns.clear();
      if (part === 'table' || part === 'row') column = 0;
      else if (part) column += 1;
      const title = part === 'columnheader' ? (titles.next().value ?? '') : '';
      if (SECRET_COLUMN.test(title)) columns.set(column, title);
      const isSecret =
        /cell/.test(part ?? '') &&
        columns.has(column) &&
        !/\s/.test(name) &&
        (looksSecret(name) || isPlainBelow(columns.get(column) ?? '', column - 1, name));
      return isSecret ? lead + mask(name) : line;
    },
  );
}

const BETWEEN_CELLS = /[ \t]+(?:[-–—/→]|[-=]>)[ \t]+|[ \t]*[|\t][ \t]*| {3,}|[,;][ \t]*/;
/** What one signs in to. An issue or a version has a number. */
const SERVICE = /^\p{L}[^\d\n(){}=<>"']{1,30}$/u;
/** "ada_k", "ada.m", "ada42", "admin" */
const USER = /^(?=\p{Ll})(?:[\p{L}\d]+[._][\p{L}\d._]+|\p{L}{2,}\d+|admin|root)$/u;
/**
 * A password of joined words. Beside what may be any word, such as "ada", stands none but "KettleSix7",
 * "Kettle4Two" or "Kettle!25".
 */
const JOINED = /\p{Ll}\p{Lu}|\p{Ll}\d+\p{L}{2}|[\p{L}\d][!#$%&*+=?§]/u;
const LONGEST_ROW = 160;

/** "Here are my logins, make a table of them:" */
const NAMES_LOGINS =
  /(?<!\p{L})(?:logins|log-?in (?:data|details)|credentials|zugänge|zugangsdaten|anmeldedaten|(?:my|our|these|meine|unsere|diese) (?:accounts|konten))(?!\p{L})/iu;
/** A line below it: "Bank: ada / Kettle-2024", "Bank - ada - Kettle-2024", "Bank ada Kettle-2024" */
const LISTED_LOGIN =
  /^[ \t|*•-]*\p{L}[^\d\n:/|\t]{1,30}?(?:[ \t]*[:|\t][ \t]*|[ \t]+(?:[-–—/][ \t]+)?)[^\s,;:/|]+(?:[ \t]*[,;/|\t][ \t]*|[ \t]+(?:[-–—][ \t]+)?)(?<password>[^\s,;/|]+?)[ \t|.]*$/u;
/** "May-2024" */
const MONTH = /^(?:jan|feb|mar|mär|apr|may|mai|jun|jul|aug|sep|o[ck]t|nov|de[cz])\p{L}*[-/.]?\d{2,4}$/iu;

/** "Ebay | ada_k | Kettle25": what is noted of a login where nothing calls the last cell a password. */
function maskLoginRows(text: string, mask: Mask): string {
  let isOther = false;
  let isBelowLogins = false;
  let above: readonly string[] = [];
  return text
    .split('\n')
    .map((line) => {
      const { password: listed = '' } = (isBelowLogins && LISTED_LOGIN.exec(line)?.groups) || {};
      isBelowLogins =
        line.length <= LONGEST_ROW && (NAMES_LOGINS.test(line) || (isBelowLogins && /\S/.test(line)));
      if (looksChosen(listed) && !MONTH.test(listed)) return replaceLast(line, listed, mask);
      const row = line.length <= LONGEST_ROW ? line.replace(/^[\s|*•-]+|[\s|]+$/g, '') : '';
      const cells = row.split(BETWEEN_CELLS);
      const [service = '', user = '', password = '', ...more] = cells;
      // "Name, user, team": the names of the columns tell what is below them. So does what stands above a rule.
      const isRule = /^[ \t|:]*-{3}[ \t|:-]*$/.test(line);
      const titles = isRule ? above : cells;
      if (isRule || (!/\d/.test(row) && cells.length > 2 && cells.some((cell) => OTHER_CELL.test(cell))))
        isOther = titles.length > 2 && !/pass|log-?in|zugang|access|key|code/i.test(titles.at(-1) ?? '');
      else if (!row) isOther = false;
      above = cells;
      const isLogin =
        !isOther &&
        more.length === 0 &&
        SERVICE.test(service) &&
        looksChosen(password) &&
        !/[()[\]{}"'`]/.test(password) &&
        (USER.test(user)
          ? /\d\d/.test(password) || JOINED.test(password)
          : /^\p{Ll}{3,}$/u.test(user) && !/[,;]/.test(row) && JOINED.test(password));
      return isLogin ? replaceLast(line, password, mask) : line;
    })
    .join('\n');
}

function replaceLast(line: string, word: string, mask: Mask): string {
  const at = line.lastIndexOf(word);
  return line.slice(0, at) + mask(word) + line.slice(at + word.length);
}
