import { isFilledText, membersOf, textOf } from '../checks.ts';

/** The document a task captured, as it may be sent to be summarised: nothing else of the task goes along. */
export interface ExecutionSummaryDocument {
  kind: 'document';
  format: 'text';
  title: string;
  sourceUrl: string;
  content: string;
  truncated: boolean;
}

const LONGEST_CONTENT = 16_000;

export function executionSummaryDocument(output: unknown): ExecutionSummaryDocument | null {
  const { kind, title, sourceUrl, content, truncated } = membersOf(output);
  if (kind !== 'document' || !isFilledText(content)) return null;
  return {
    kind,
    format: 'text',
    title: textOf(title).slice(0, 500),
    sourceUrl: textOf(sourceUrl).slice(0, 2000),
    content: content.slice(0, LONGEST_CONTENT),
    truncated: truncated === true || content.length > LONGEST_CONTENT,
  };
}
