import type { PageLifetime } from '../../contracts/core/page-lifetime.ts';

/**
 * Notes in which field of a draft's form somebody writes. The host keeps that for the page that comes after this one: it
 * was loaded again, or its engine has died.
 */
export function createFormPlace(lifetime: PageLifetime, rootId: string, draftId: string) {
  const root = draftId ? document.getElementById(rootId) : null;
  const host = root ? window.orvanBrowser : undefined;
  const key = `in-use.${draftId}`;
  let left = host?.readUnsentFields?.(key).catch(() => null);
  const fields = () => [...(root?.querySelectorAll<HTMLElement>('input, textarea') ?? [])];
  const note = (inUse: { readonly field?: string }) => void host?.keepUnsentFields?.(key, {}, inUse);
  if (root) {
    lifetime.listen(root, 'focusin', ({ target }) =>
      note({ field: String(fields().indexOf(target as HTMLElement)) }),
    );
    lifetime.listen(root, 'focusout', ({ target }) => {
      note({});
      delete (target as HTMLElement).dataset.isAwaited;
    });
  }

  return Object.freeze({
    /** Whether somebody wrote in the form when the page before this one went. That field then gets the first keys. */
    async returnToTyping(): Promise<boolean> {
      const before = left;
      left = undefined;
      const { field: index } = (await before)?.fields ?? {};
      const field = index ? fields()[Number(index)] : undefined;
      if (field) field.dataset.isAwaited = 'true';
      return field !== undefined;
    },
  });
}
