import type { MarkdownIt } from 'markdown-it';

const ITEM = String.raw`[ \t]*(?:[-*]|\d+\.)[ \t]+`;
const LABEL = String.raw`\*\*([^*\n]+)\*\*[ \t]*`;

/** What language models write that plain Markdown draws badly, each with what they meant. */
const REWRITES: readonly (readonly [pattern: RegExp, replacement: string])[] = [
  // "- **Price**" with ": 20 dollars" below it.
  [new RegExp(String.raw`^(${ITEM})${LABEL}\n[ \t]*:[ \t]*(\S.*?)[ \t]*$`, 'gm'), '$1**$2:** $3'],
  // A lonely colon between a label and its nested list.
  [new RegExp(String.raw`^(${ITEM}${LABEL})\n[ \t]*:[ \t]*(?=\n[ \t]+[-*])`, 'gm'), '$1'],
  // Bullets as characters.
  [/^[ \t]*[•●▪◦][ \t]+/gm, '- '],
  // A blank line between two items, which would make a paragraph of each.
  [new RegExp(String.raw`^(${ITEM}\S.*)\n[ \t]*(?=\n${ITEM})`, 'gm'), '$1'],
];

const LITERAL_BLOCKS = new Set(['fence', 'code_block', 'table_open', 'formula_block']);

/** The answer as it was meant. Code, tables and formulas stay as they are. */
export function normalizeAnswer(engine: MarkdownIt, text: string | null | undefined): string {
  if (!text) return '';
  const lines = text.replaceAll('\r\n', '\n').split('\n');
  const literal = literalLines(engine, lines.join('\n'));

  const runs: string[] = [];
  for (let start = 0; start < lines.length; ) {
    let end = start + 1;
    while (end < lines.length && literal.has(end) === literal.has(start)) end++;
    const run = lines.slice(start, end).join('\n');
    runs.push(literal.has(start) ? run : normalizeProse(run));
    start = end;
  }
  return runs.join('\n');
}

function normalizeProse(text: string): string {
  return REWRITES.reduce((prose, [pattern, replacement]) => prose.replace(pattern, replacement), text);
}

function literalLines(engine: MarkdownIt, text: string): Set<number> {
  const lines = new Set<number>();
  for (const { type, map, children } of engine.parse(text, {})) {
    const isLiteral = LITERAL_BLOCKS.has(type) || children?.some((child) => child.type === 'code_inline');
    if (!map || !isLiteral) continue;
    for (let line = map[0]; line < map[1]; line++) lines.add(line);
  }
  return lines;
}
