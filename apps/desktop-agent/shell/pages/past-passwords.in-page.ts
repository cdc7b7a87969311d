import type { IsolatedEnd } from './isolated-end.in-page.ts';

/** Marks each field that was for a password before the site showed its text, for whoever reads the page later. */
export function markPastPasswords(end: IsolatedEnd, mark: string): void {
  const observer = new MutationObserver((changes) => {
    for (const { target, oldValue } of changes)
      if (oldValue?.toLowerCase() === 'password') (target as Element).setAttribute(mark, '');
  });
  const watch = (root: Node) =>
    observer.observe(root, { subtree: true, attributeFilter: ['type'], attributeOldValue: true });
  watch(document);
  /** Watches inside a web component: its changes are only seen from within. */
  function watchRoot(event: Event): void {
    const [field] = event.composedPath();
    if (!(field instanceof HTMLInputElement) || field.type !== 'password') return;
    const root = field.getRootNode();
    if (root !== document) watch(root);
  }
  end.listen('focusin', watchRoot, true);
  end.listen('input', watchRoot, true);
}
