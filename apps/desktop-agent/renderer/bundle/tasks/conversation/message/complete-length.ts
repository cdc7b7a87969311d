/** Nothing above such a line goes on in it: neither a list nor what belongs to one of its items. */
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
