import MarkdownIt, { type MarkdownIt as MarkdownEngine, type MarkdownItOptions } from 'markdown-it';
import { formulas } from './formulas.ts';

/** A Markdown engine that knows formulas. */
export function createMarkdownEngine(settings: MarkdownItOptions = {}): MarkdownEngine {
  return new MarkdownIt(settings).use(formulas);
}
