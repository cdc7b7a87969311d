import { brandText } from '../../../core/brand-text.ts';
import { MarkdownBody } from './markdown-body.tsx';

export function StreamingAnswerBody({ html }: { readonly html: string }) {
  return (
    <>
      <strong>{brandText('{{BRAND_NAME}}')}</strong>
      <MarkdownBody html={html} />
    </>
  );
}
