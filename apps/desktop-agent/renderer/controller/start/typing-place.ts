import type { PageParts } from '../page-parts.ts';

export interface TypingPlace {
  /**
   * Keeps the keyboard from the page that is about to be shown: what is typed meanwhile would go into its fields. A field
   * that `isFirst` gets what is typed while the application opens, so it keeps the keyboard unless somebody had left it.
   */
  keepFromPage(pageId: string, place?: { readonly isFirst: boolean }): Promise<void>;
  /** Lets whoever typed here when the page before this one died go on, behind what they had. */
  returnToTyping(): Promise<void>;
}

/**
 * Notes while somebody is in a field of the workspace, which nobody could tell any more once this page is gone. The host
 * keeps that: an engine that dies takes all that a page can keep along.
 */
export function createTypingPlace(
  page: Pick<PageParts, 'document' | 'keyboard' | 'lifetime' | 'stores'>,
  field: HTMLInputElement | HTMLTextAreaElement,
): TypingPlace {
  const { keyboard, lifetime } = page;
  // The documents in tabs have the same fields, and must not speak for those of their window.
  const host = page.document.isInternal ? undefined : window.orvanBrowser;
  const key = `in-use.${field.id}`;
  const left = host?.readUnsentFields?.(key).catch(() => null);
  const shownPage = () => page.stores.browser.snapshot().activeBrowserViewId ?? '';
  /** Undefined when nobody knows: the application was started, and left beside another page. */
  async function wasInUse(pageId: string): Promise<boolean | undefined> {
    const { isInUse, besidePage } = (await left)?.fields ?? {};
    if (isInUse) return isInUse === 'true';
    return besidePage === pageId || undefined;
  }
  let isInUse: boolean | undefined;
  function note(isNow: boolean): void {
    if (isInUse === isNow) return;
    isInUse = isNow;
    // Whoever quits here goes on here after the next start, if that brings the same page: a window that was closed before
    // has left its note, too.
    const lasting: Record<string, string> = isNow ? { besidePage: shownPage() } : {};
    void host?.keepUnsentFields?.(key, lasting, { isInUse: String(isNow) });
  }
  // From now on a page that comes after this one can tell that the application was in use, and this field was not.
  void left?.then((before) => {
    if (!before?.fields.isInUse && isInUse === undefined) note(false);
  });
  for (const type of ['focus', 'input'] as const) lifetime.listen(field, type, () => note(true));
  lifetime.listen(field, 'blur', () => {
    note(false);
    delete field.dataset.isAwaited;
  });

  return Object.freeze({
    async keepFromPage(pageId: string, { isFirst } = { isFirst: false }) {
      const before = await wasInUse(pageId);
      if (before ?? isFirst) keyboard.expectFieldBeside(pageId, field);
      // What was typed meanwhile went on in the page, perhaps with a password.
      else if (isFirst) field.dataset.isLeft = 'true';
    },
    async returnToTyping() {
      if (await wasInUse(shownPage())) note(true);
      if (!field.checkVisibility()) note(false);
      if (!isInUse) return;
      // A window that the host brings back is shown its tab once more.
      keyboard.noteFieldBeside({ target: field });
      field.dataset.isAwaited = 'true';
      await keyboard.toThisPage();
    },
  });
}
