export interface MarkdownGlobal {
  /** The HTML of an answer written in Markdown. Nothing in the answer becomes markup of its own. */
  render(text: string | null | undefined): string;
}
