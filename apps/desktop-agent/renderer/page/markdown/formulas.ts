import type { MarkdownIt } from 'markdown-it';
import { typesetFormula } from './typeset-formula.ts';

const MOST_LINES = 60;
const LABEL = String.raw`(?:\(([^()$\n]+)\))?`;

/** Formulas that fill whole lines. Text after one keeps it in its line, so that nothing is lost. */
const BLOCKS = [
  {
    start: '$$',
    end: '$$',
    pattern: new RegExp(String.raw`^\$\$([^$]*[^$\\])\$\$[ \t]*${LABEL}[ \t]*$`, 'm'),
  },
  {
    start: '\\[',
    end: '\\]',
    pattern: new RegExp(String.raw`^\\\[((?:[^\\]|\\(?!\]))+)\\\][ \t]*${LABEL}[ \t]*$`, 'm'),
  },
  { start: '\\begin{', end: '\\end{', pattern: /^(\\begin\{([a-z]+)\}[\s\S]+?\\end\{\2\})[ \t]*$/m },
] as const;

/**
 * A sum of money is no formula: the signs stand tight around one, no digit touches them outside, and code ends it. Nor is
 * a password such as "pa$$w0rd" or "$ecret$": no letter stands before a formula, and a long word alone is none.
 */
const INLINE = [
  { pattern: /(?<![\\\w])\$\$([^$]*[^$\\])\$\$(?!\d)/y, isDisplay: true },
  {
    pattern: /(?<![\\\w$])\$(?!\s|(?=[A-Z\d]*[a-z])\w{5,}\$)((?:\\[^\n]|[^$`\\\n])+)(?<!\s)\$(?!\d)/y,
    isDisplay: false,
  },
  // The limit keeps a long line of opening brackets from being read over and over.
  { pattern: /\\\(([^\n]{1,2000}?)\\\)/y, isDisplay: false },
] as const;

/** Teaches a Markdown engine the formulas of TeX: between dollar signs, backslash brackets, begin and end. */
export function formulas(engine: MarkdownIt): void {
  const { block, inline, renderer } = engine;

  block.ruler.before(
    'fence',
    'formula_block',
    (state, startLine, endLine, silent) => {
      const start = (state.bMarks[startLine] ?? 0) + (state.tShift[startLine] ?? 0);
      if ((state.sCount[startLine] ?? 0) - state.blkIndent >= 4) return false;
      const kind = BLOCKS.find((block) => state.src.startsWith(block.start, start));
      if (!kind || !state.src.includes(kind.end, start + kind.start.length)) return false;

      let lastLine = startLine + 1;
      const limit = Math.min(endLine, startLine + MOST_LINES);
      while (lastLine < limit && (state.isEmpty(lastLine) || isInside(lastLine))) lastLine++;
      const text = state.getLines(startLine, lastLine, state.blkIndent, false).trimStart();
      const match = kind.pattern.exec(text);
      if (match?.index !== 0) return false;
      if (silent) return true;

      const token = state.push('formula_block', '', 0);
      state.line = startLine + match[0].split('\n').length;
      token.block = true;
      token.content = (match[1] ?? '').trim();
      token.info = kind.start === '\\begin{' ? '' : (match[2] ?? '');
      token.map = [startLine, state.line];
      return true;

      function isInside(line: number): boolean {
        return (state.sCount[line] ?? 0) >= state.blkIndent;
      }
    },
    { alt: ['paragraph', 'reference', 'blockquote', 'list'] },
  );

  inline.ruler.before('escape', 'formula', (state, silent) => {
    const first = state.src[state.pos];
    if (first !== '$' && first !== '\\') return false;
    for (const { pattern, isDisplay } of INLINE) {
      pattern.lastIndex = state.pos;
      const match = pattern.exec(state.src);
      if (!match || pattern.lastIndex > state.posMax) continue;
      if (!silent) {
        const token = state.push('formula', '', 0);
        token.content = (match[1] ?? '').trim();
        token.meta = { isDisplay };
      }
      state.pos = pattern.lastIndex;
      return true;
    }
    return false;
  });

  renderer.rules.formula_block = (tokens, index) => {
    const { content = '', info = '' } = tokens[index] ?? {};
    const formula = `<eqn>${typesetFormula(content, true)}</eqn>`;
    if (!info) return `<section>${formula}</section>\n`;
    return `<section class="eqno">${formula}<span>(${engine.utils.escapeHtml(info)})</span></section>\n`;
  };
  renderer.rules.formula = (tokens, index) => {
    const { content = '', meta } = tokens[index] ?? {};
    if (!meta?.isDisplay) return `<eq>${typesetFormula(content, false)}</eq>`;
    return `<section><eqn>${typesetFormula(content, true)}</eqn></section>`;
  };
}
