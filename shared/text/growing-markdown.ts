/**
 * A line that begins something new. Nothing above it goes on in it: neither a list nor what belongs to one of
 * its items.
 */
const FRESH_START = /^[\p{L}#]/u;

/** What may hold empty lines. Where no end is named, it is like the beginning. */
const ENCLOSURES: readonly (readonly [start: RegExp, end?: string])[] = [
  [/^\s*(`{3,}|~{3,})/],
  [/^\s*(\$\$)(?!.*\$\$)/],
  [/^\s*\\\[(?!.*\\\])/, '\\]'],
  [/^\s*\\begin\{(?!.*\\end\{)/, '\\end{'],
];

/** How much of an answer is drawn as it will stay, whatever is still written below it. */
export function completeLength(text: string, known = 0): number {
  let complete = known;
  let start = known;
  let awaitedEnd = '';
  let isAfterGap = false;
  for (const line of text.slice(known).split('\n')) {
    if (awaitedEnd) {
      if (line.includes(awaitedEnd)) awaitedEnd = '';
    } else {
      if (isAfterGap && FRESH_START.test(line)) complete = start;
      awaitedEnd = endOfEnclosure(line);
    }
    isAfterGap = line.trim() === '';
    start += line.length + 1;
  }
  return complete;
}

function endOfEnclosure(line: string): string {
  for (const [pattern, end] of ENCLOSURES) {
    const start = pattern.exec(line);
    if (start) return end ?? start[1] ?? '';
  }
  return '';
}

/** A line that begins or ends code. It may stand in a list or a quotation. */
const FENCE = /^([ \t>]*(?:(?:[-*+•]|\d+[.)])[ \t]+)*)(`{3,}|~{3,})(.*)$/;
const HALF_FENCE = /\n[ \t>]*(?:`{1,2}|~{1,2})$/;
/** The longest formula that may still be being written. */
const LONGEST_FORMULA = 400;
/** A line that has only begun: the mark of a list's item would make a heading of the line above. */
const LONE_MARK = /(?:^|\n)[ \t]*(?:[-=*+#>`~]+|\d{1,3}[.)]?)[ \t]*$/;

/**
 * The last lines of a growing text, without what would show as signs until its other half is there: the head of a table,
 * a formula, a link, the mark before a bold word or an item.
 */
export function withoutHalfMarks(tail: string): string {
  if (endOfOpenCode(tail)) return tail.replace(HALF_FENCE, '');
  return withoutHalfLink(withoutHalfFormula(withoutHalfTable(tail)))
    .replace(/(?<![\w*])(?:\*{2,3}(?=[^\s*]|$)|\*(?=[^\s*]))(?=[^*\n]*$)/, unlessItCloses)
    .replace(/(?<!~)~~(?=[^\s~]|$)(?=[^~\n]*$)/, unlessItCloses)
    .replace(/(?<!`)`(?=[^\s`]|$)(?=[^`\n]*$)/, unlessItCloses)
    .replace(LONE_MARK, '');
}

/**
 * Removes a mark unless it closes another one. The second of two in a line stays, also right after a full
 * stop or a colon.
 */
function unlessItCloses(mark: string, at: number, text: string): string {
  const before = text.slice(0, at).split('\n').at(-1) ?? '';
  return before.split(mark).length % 2 === 0 ? mark : '';
}

function withoutHalfTable(text: string): string {
  const start = text.search(/(?:^|\n)[ \t]*\|[^\n]*(?:\n[ \t]*\|[^\n]*)*$/);
  if (start < 0) return text;
  const [head = '', rule, ...rows] = text.slice(start).trimStart().split('\n');
  const before = text.slice(0, start);
  if (rule === undefined || !/^[ \t]*\|?(?:[ \t]*:?-+:?[ \t]*\|)+[ \t]*:?-*:?[ \t]*$/.test(rule))
    return before;
  const columns = (line: string) => line.replace(/^[ \t]*\||\|[ \t]*$/g, '').split('|').length;
  if (columns(rule) < columns(head)) return before;
  const last = rows.at(-1);
  const isWhole = last === undefined || columns(last) >= columns(head);
  return isWhole ? text : text.slice(0, text.lastIndexOf('\n'));
}

function withoutHalfFormula(text: string): string {
  const opened = [
    text.split('$$').length % 2 === 0 ? text.lastIndexOf('$$') : -1,
    ...['[]', '()'].map(([open, close]) => {
      const start = text.lastIndexOf(`\\${open}`);
      return start > text.lastIndexOf(`\\${close}`) ? start : -1;
    }),
  ].filter((start) => start >= 0 && text.length - start < LONGEST_FORMULA);
  const before = opened.length > 0 ? text.slice(0, Math.min(...opened)) : text;
  // "$5" is an amount.
  return before.replace(/(^|[\s(])\$(?![\d\s$])[^$\n]{0,120}$/, '$1');
}

function withoutHalfLink(text: string): string {
  return text.replace(/(?<!\\)!?\[[^[\]\n]{0,200}(?:\](?:\([^()\s]*)?)?$/, '');
}

/** The line that is missing where a text breaks off in the middle of code. */
function endOfOpenCode(text: string): string {
  let end = '';
  for (const line of text.split('\n')) {
    const [, place = '', signs = '', rest = ''] = FENCE.exec(line) ?? [];
    if (!signs) continue;
    if (!end) end = rest.includes('`') ? '' : place.replace(/[^\s>]/g, ' ') + signs;
    else if (!rest.trim() && signs.startsWith(end.replace(/^[\s>]+/, ''))) end = '';
  }
  return end;
}

/** A text that gets no further, as it was last seen: what is written below it stands outside its code. */
export function brokenOff(written: string): string {
  const text = written.trim();
  const length = completeLength(text);
  const tail = withoutHalfMarks(text.slice(length));
  const end = endOfOpenCode(tail);
  return `${text.slice(0, length)}${tail}`.trimEnd() + (end && `\n${end}`);
}
