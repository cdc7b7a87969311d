/**
 * An answer without the marks of its Markdown. A sign between letters, digits or blanks is part of what was said: a
 * dose of "1/2", a time of "8:30", "5 < 7", "C#".
 */
export function plainAnswer(markdown: string): string {
  return markdown
    .replace(/^ {0,3}(?:```|~~~).*$/gm, '')
    .replace(/^ {0,3}(?:#{1,6}[ \t]+|>[ \t]?|[-*+][ \t]+)/gm, '')
    .replace(/^[ \t]*\|?[ \t]*:?-{3,}:?[ \t]*(?:\|[ \t:-]*)*$/gm, '')
    .replace(/^[ \t]*\|(.+)\|[ \t]*$/gm, (_row, cells: string) => cells.split('|').map(trim).join(', '))
    .replace(/!?\[([^[\]]*)\]\([^()\s]*(?:\([^()\s]*\)[^()\s]*)*(?: "[^"]*")?\)/g, '$1')
    .replace(/`+([^`\n]+)`+/g, '$1')
    .replace(PAIRED, '$2')
    .replace(PAIRED, '$2')
    .replace(/\\([\\`*_{}[\]()#+\-.!|>~])/g, '$1')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

const trim = (text: string) => text.trim();

/** Emphasis opens before a word and closes behind one. Twice, for one may stand within the other. */
const PAIRED = /(?<![\p{L}\p{N}\\*_~])(\*{1,3}|_{1,3}|~~)(?=[^\s*_~])([^\n]*?[^\s\\])\1(?![\p{L}\p{N}*_~])/gu;

/** The same for saying it: in one line, and without web addresses. */
export function speechTextForAnswer(answer: string): string {
  return plainAnswer(answer)
    .replace(/\b(?:https?:\/\/|www\.)[^\s<>"”]*[^\s<>"”.,;:!?)]/gi, '')
    .replace(/\s+/g, ' ')
    .trim();
}
