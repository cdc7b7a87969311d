import type { ComponentProps } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';

type TextAreaProps = Omit<ComponentProps<'textarea'>, 'value' | 'ref'> & { readonly value: string };

/**
 * A field of several lines whose undo concerns the text that it shows. The engine would go on undoing what was done
 * before the page put another text there, and mix the two.
 */
export function TextArea({ value, ...props }: TextAreaProps) {
  const field = useRef<HTMLTextAreaElement>(null);
  // What was typed is in the field before it is drawn.
  const isReplaced = field.current !== null && field.current.value !== value;
  useLayoutEffect(() => {
    const element = field.current;
    if (!isReplaced || !element) return;
    // The engine forgets the edits of a field that moves. This way it keeps keyboard and caret.
    const forgetEdits = () => element.parentElement?.moveBefore?.(element, element.nextSibling);
    // But for the caret of one that is hidden for a moment, as between two tasks: no letter would get into it.
    if (element.getClientRects().length > 0) forgetEdits();
    else requestAnimationFrame(forgetEdits);
  });
  return <textarea {...props} value={value} ref={field} />;
}
