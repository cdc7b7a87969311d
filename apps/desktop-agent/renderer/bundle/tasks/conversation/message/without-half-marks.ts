const FENCE = /^ {0,3}(?:[-*+•] +|\d+[.)] +)? *(?:```|~~~)/gm;
/** Longer ones are no formula that is still being written. */
const LONGEST_FORMULA = 400;
/** A line that has only begun: the mark of a list's item would make a heading of the line above. */
const LONE_MARK = /(?:^|\n)[ \t]*(?:[-=*+#>]+|\d{1,3}[.)]?)[ \t]*$/;

/**
 * The last lines of a growing text, without what would show as signs until its other half is there: the head of a table,
 * a formula, a link, the mark before a bold word or an item.
 */
export function withoutHalfMarks(tail: string): string {
  const inCode = (tail.match(FENCE)?.length ?? 0) % 2 === 1;
  if (inCode) return tail;
  return withoutHalfLink(withoutHalfFormula(withoutHalfTable(tail)))
    .replace(/(^|[^\w*])\*{2,3}(?=[^\s*]|$)([^*\n]*)$/, '$1$2')
    .replace(/(^|[^`])`(?=[^\s`]|$)([^`\n]*)$/, '$1$2')
    .replace(LONE_MARK, '');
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
  return text.replace(/!?\[[^[\]\n]{0,200}(?:\](?:\([^()\s]*)?)?$/, '');
}
