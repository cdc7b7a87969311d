/*
 * Shows an answer already rendered to HTML, headed by the brand name unless showLabel is false.
 */
import { brandText } from '../../core/brand-text.ts';
import { MarkdownBody } from './markdown-body.tsx';

export interface StreamingAnswerBodyProps {
  readonly html: string;
  readonly showLabel?: boolean;
}

export function StreamingAnswerBody({ html, showLabel = true }: StreamingAnswerBodyProps) {
  return (
    <>
      {showLabel && <strong>{brandText('{{BRAND_NAME}}')}</strong>}
      <MarkdownBody html={html} />
    </>
  );
}
