import { useLayoutEffect, useMemo, useRef } from 'preact/hooks';
import { classNames } from '../../core/controls/class-names.ts';

export interface MarkdownBodyProps {
  readonly text?: string;
  /** The text as HTML, when somebody rendered it already. */
  readonly html?: string;
  readonly className?: string;
}

/** An answer's text. While more of it arrives, what stands there stays: a selection, a scrolled table. */
export function MarkdownBody({ text = '', html, className }: MarkdownBodyProps) {
  const body = useRef<HTMLDivElement>(null);
  const content = useMemo(() => html ?? window.OrvanMarkdown.render(text), [html, text]);
  useLayoutEffect(() => {
    if (body.current) replaceChanged(body.current, content);
  }, [content]);
  return <div ref={body} className={classNames('message-markdown', className)} />;
}

function replaceChanged(body: HTMLElement, html: string): void {
  const template = body.ownerDocument.createElement('template');
  template.innerHTML = html;
  const wanted = [...template.content.childNodes];
  const shown = [...body.childNodes];
  const changed = shown.findIndex((node, index) => !wanted[index]?.isEqualNode(node));
  const kept = changed < 0 ? shown.length : changed;
  for (const node of shown.slice(kept)) node.remove();
  body.append(...wanted.slice(kept));
}
