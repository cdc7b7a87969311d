const LINK_OR_IMAGE = /!?\[([^\]\n]*)\]\([^)\n]*\)/g;
const HEADING = /^ {0,3}#{1,6}\s+\S/gm;
const TABLE_ROW = /^\s*\|.*\|\s*$/gm;

/** Whether an answer is long enough that a person may want to keep it as a document. */
export function isLongAnswer(markdown: string): boolean {
  const text = markdown
    .replace(LINK_OR_IMAGE, '$1')
    .replace(/https?:\/\/\S+/gi, '')
    .replace(/[`*_~>#|]/g, ' ')
    .replace(/\s+/g, ' ')
    .trim();
  if (text.length >= 1000 || text.split(' ').length >= 160) return true;
  return text.length >= 500 && count(markdown, HEADING) >= 2 && count(markdown, TABLE_ROW) >= 2;
}

function count(text: string, pattern: RegExp): number {
  return text.match(pattern)?.length ?? 0;
}
