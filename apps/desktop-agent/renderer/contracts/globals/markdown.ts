import type { MarkdownIt, MarkdownItOptions } from 'markdown-it';

export interface MarkdownEngineGlobal {
  /** An engine that knows formulas, for who needs to know how an answer is built. */
  create(settings?: MarkdownItOptions): MarkdownIt;
}

export interface MarkdownGlobal {
  /** The HTML of an answer written in Markdown. Nothing in the answer becomes markup of its own. */
  render(text: string | null | undefined): string;
}
