import katex from 'katex';
import { escapeHtml } from '#shared/text/html-text.ts';

const LARGEST_MEMORY = 500;
const typeset = new Map<string, string>();

/** A formula as HTML. An answer is drawn anew with every piece that arrives, so its formulas are kept. */
export function typesetFormula(source: string, displayMode: boolean): string {
  const key = `${displayMode}${source}`;
  const known = typeset.get(key);
  if (known !== undefined) return known;
  if (typeset.size >= LARGEST_MEMORY) typeset.clear();
  const html = renderFormula(source, displayMode);
  typeset.set(key, html);
  return html;
}

function renderFormula(source: string, displayMode: boolean): string {
  try {
    return katex.renderToString(source, {
      displayMode,
      output: 'htmlAndMathml',
      throwOnError: false,
      // Formulas come from outside: no links, classes, styles or images, and no endless macros.
      trust: false,
      strict: false,
      maxExpand: 1000,
      maxSize: 20,
    });
  } catch (failure) {
    return escapeHtml(`${source}:${failure instanceof Error ? failure.message : failure}`);
  }
}
