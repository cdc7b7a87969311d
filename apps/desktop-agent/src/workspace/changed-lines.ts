/** The unchanged lines that are shown before and after each change. */
const CONTEXT = 3;
/**
 * The most pairs of lines that are compared. Beyond them the whole middle counts as changed, so that nobody
 * waits for a better answer.
 */
const MOST_PAIRS = 4_000_000;

interface Line {
  readonly mark: ' ' | '-' | '+';
  readonly text: string;
  /** Its number, counted from 1, in the text as it will be. */
  readonly number: number;
}

/**
 * What a change does to a text, as a unified diff: a line "@@ 12 @@" with the number of the first line, then the lines,
 * marked with a blank, "-" or "+". Empty when nothing changes.
 */
export function changedLines(before: string, after: string): string {
  const lines = compare(before.split('\n'), after.split('\n'));
  const isNear = nearChange(lines);
  return lines
    .flatMap((line, index) => {
      if (!isNear[index]) return [];
      const shown = line.mark + line.text;
      return isNear[index - 1] ? shown : [`@@ ${line.number} @@`, shown];
    })
    .join('\n');
}

function nearChange(lines: readonly Line[]): boolean[] {
  const isNear = lines.map(() => false);
  for (const [index, { mark }] of lines.entries()) {
    if (mark !== ' ') isNear.fill(true, Math.max(0, index - CONTEXT), index + CONTEXT + 1);
  }
  return isNear;
}

function compare(before: readonly string[], after: readonly string[]): Line[] {
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && before[start] === after[start]) start++;
  let end = 0;
  while (end < shorter - start && before.at(-1 - end) === after.at(-1 - end)) end++;

  const lines: Line[] = [];
  let number = 1;
  const add = (mark: Line['mark'], texts: readonly string[]) => {
    for (const text of texts) lines.push({ mark, text, number: mark === '-' ? number : number++ });
  };
  const [removed, added] = [before, after].map((texts) => texts.slice(start, texts.length - end));
  add(' ', after.slice(0, start));
  for (const [mark, text] of compareMiddle(removed ?? [], added ?? [])) add(mark, [text]);
  add(' ', after.slice(after.length - end));
  return lines;
}

/**
 * Marks the lines between what is the same at both ends. The longest sequence of lines that both have counts as
 * unchanged.
 */
function compareMiddle(before: readonly string[], after: readonly string[]): [Line['mark'], string][] {
  const [rows, columns] = [before.length, after.length];
  const marked = (mark: Line['mark'], texts: readonly string[]) =>
    texts.map((text): [Line['mark'], string] => [mark, text]);
  if (rows * columns > MOST_PAIRS) return [...marked('-', before), ...marked('+', after)];

  const width = columns + 1;
  const common = new Uint32Array((rows + 1) * width);
  const at = (row: number, column: number) => common[row * width + column] ?? 0;
  for (let row = rows - 1; row >= 0; row--) {
    for (let column = columns - 1; column >= 0; column--) {
      common[row * width + column] =
        before[row] === after[column]
          ? at(row + 1, column + 1) + 1
          : Math.max(at(row + 1, column), at(row, column + 1));
    }
  }

  const lines: [Line['mark'], string][] = [];
  let [row, column] = [0, 0];
  while (row < rows && column < columns) {
    if (before[row] === after[column]) {
      lines.push(...marked(' ', before.slice(row, ++row)));
      column++;
    } else if (at(row + 1, column) >= at(row, column + 1))
      lines.push(...marked('-', before.slice(row, ++row)));
    else lines.push(...marked('+', after.slice(column, ++column)));
  }
  return [...lines, ...marked('-', before.slice(row)), ...marked('+', after.slice(column))];
}
