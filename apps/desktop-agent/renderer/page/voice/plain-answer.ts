import { SPACED_LETTER } from '#shared/text/signs-in-words.ts';
import { ownFilesInWords } from '../utilities/own-files.ts';
import { plainFormula } from './plain-formula.ts';

/**
 * An answer without the marks of its Markdown. A sign between letters, digits or blanks is part of what was said: a
 * dose of "1/2", a time of "8:30", "5 < 7", "C#". So are all signs of code and formulas.
 */
export function plainAnswer(markdown: string): string {
  return withoutMarks(markdown, ({ text }) => text);
}

/** An answer as it is said: in one line, without web addresses, and without what only eyes can follow. */
export function speechTextForAnswer(answer: string): string {
  const said = withoutMarks(answer, ({ text, kind }) => {
    if (kind === 'code block') return 'See the written code.';
    return kind === 'code' || SAYABLE.test(text) ? text : 'the written formula';
  });
  return inOneLine(said.replace(/\b(?:https?:\/\/|www\.)[^\s<>"”]*[^\s<>"”.,;:!?)]/gi, ''));
}

/**
 * A text in one line. A line that ends without a sign gets one: "Flour: 6" and "2. Eggs" must not become "Flour: 6 2.
 * Eggs".
 */
export function inOneLine(text: string): string {
  return text
    .trim()
    .replace(/\s*\n\s*/g, '\n')
    .replace(/(?<![.,:;!?…。、，：；！？،؛؟।]["”’»)]*)\n/g, '; ')
    .replace(/\s+/g, ' ');
}

interface Literal {
  readonly kind: 'code block' | 'code' | 'formula';
  readonly text: string;
}

const LITERALS: readonly (readonly [Literal['kind'], RegExp])[] = [
  ['code block', /^[ \t]*(?<fence>`{3,}|~{3,}).*\n(?<text>[\s\S]*?)(?:\n?^[ \t]*\k<fence>.*$|(?![\s\S]))/gm],
  ['code', /(?<![\\`])(?<fence>`+)(?!`)(?<text>[^\n]*?[^`\n])\k<fence>(?!`)/g],
  ['formula', /(?<![\\\w])\$\$(?<text>[^$]+)\$\$/g],
  ['formula', /\\\[(?<text>[\s\S]+?)\\\]/g],
  ['formula', /\\\((?<text>[^\n]{1,2000}?)\\\)/g],
  ['formula', /(?<text>\\begin\{([a-z]+\*?)\}[\s\S]+?\\end\{\2\})/g],
  // "$5" is an amount, "$HOME" a name, and "pa$$w0rd" or "$ecret$" a password.
  [
    'formula',
    /(?<![\\\w$])\$(?!\s|\d[^\\^_=$]*\$|(?=[A-Z\d]*[a-z])\w{5,}\$)(?<text>(?:\\[^\n]|[^$\\\n])+)(?<!\s)\$(?![\p{L}\p{N}])/gu,
  ],
];
/** Stand for the literals while the marks are taken away. */
const FIRST_PLACE = 0xf0000;
const PLACES = /[\u{f0000}-\u{ffffd}]/gu;
/** A formula such as "x" or "1/2 × n = 5". */
const SAYABLE = /^[\p{L}\p{Nd}\s=+×÷/.,%]+$/u;

function withoutMarks(markdown: string, show: (literal: Literal) => string): string {
  const shown: string[] = [];
  const fill = (text: string) =>
    text.replace(PLACES, (place) => shown[(place.codePointAt(0) ?? 0) - FIRST_PLACE] ?? place);
  let prose = ownFilesInWords(markdown);
  for (const [kind, pattern] of LITERALS)
    prose = prose.replace(pattern, (...match) => {
      const { text } = match.at(-1) as { text: string };
      const written = fill(text).trim();
      const literal = { kind, text: kind === 'formula' ? plainFormula(written) : written };
      return String.fromCodePoint(FIRST_PLACE + shown.push(show(literal)) - 1);
    });
  const plain = prose
    .replace(/^ {0,3}(?:#{1,6}[ \t]+|>[ \t]?|[-*+][ \t]+)/gm, '')
    .replace(/^[ \t]*\|?[ \t]*:?-{3,}:?[ \t]*(?:\|[ \t:-]*)*$/gm, '')
    .replace(/^[ \t]*\|(.+)\|[ \t]*$/gm, (_row, cells: string) =>
      cells
        .split(/(?<!\\)\|/)
        .map(trim)
        .join(', '),
    )
    .replace(/!?\[([^[\]]*)\]\([^()\s]*(?:\([^()\s]*\)[^()\s]*)*(?: "[^"]*")?\)/g, '$1')
    .replace(STRUCK_OUT, '')
    .replace(PAIRED, '$2')
    .replace(PAIRED, '$2')
    .replace(/\\([\\`*_{}[\]()#+\-.!|>~])/g, '$1');
  return fill(plain)
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

const trim = (text: string) => text.trim();

const struckOut = String.raw`(?<!${SPACED_LETTER}|[\\~])~~(?=[^\s~])[^\n]*?[^\s\\]~~(?!${SPACED_LETTER}|~)`;
/** What no longer holds: without its line, the old price would stand beside the new one. */
const STRUCK_OUT = new RegExp(String.raw`^${struckOut}[ \t]*|[ \t]*${struckOut}`, 'gmu');

/** Emphasis opens before a word and closes behind one. Twice, for one may stand within the other. */
const PAIRED = new RegExp(
  String.raw`(?<!${SPACED_LETTER}|[\\*_])(\*{1,3}|_{1,3})(?=[^\s*_])([^\n]*?[^\s\\])\1(?!${SPACED_LETTER}|[*_])`,
  'gu',
);
