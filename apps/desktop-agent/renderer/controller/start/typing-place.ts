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
 * Notes while somebody is in a field, which nobody could tell any more once this page's process has died. The host keeps
 * that until the application ends: an engine that dies takes all that a page can keep along.
 */
export function createTypingPlace(
  { keyboard, lifetime }: Pick<PageParts, 'keyboard' | 'lifetime'>,
  field: HTMLInputElement | HTMLTextAreaElement,
): TypingPlace {
  const host = window.orvanBrowser;
  const key = `in-use.${field.id}`;
  const left = host?.readUnsentFields?.(key).catch(() => null);
  const wasInUse = async () => (await left)?.fields.isInUse;
  let isInUse: boolean | undefined;
  function note(isNow: boolean): void {
    if (isInUse === isNow) return;
    isInUse = isNow;
    void host?.keepUnsentFields?.(key, {}, { isInUse: String(isNow) });
  }
  // From now on a page that comes after this one can tell that the application was in use, and this field was not.
  void wasInUse().then((before) => {
    if (!before && isInUse === undefined) note(false);
  });
  for (const type of ['focus', 'input'] as const) lifetime.listen(field, type, () => note(true));
  lifetime.listen(field, 'blur', () => {
    note(false);
    delete field.dataset.isAwaited;
  });

  return Object.freeze({
    async keepFromPage(pageId: string, { isFirst } = { isFirst: false }) {
      const before = await wasInUse();
      if (before === 'true' || (isFirst && !before)) keyboard.expectFieldBeside(pageId, field);
      // What was typed meanwhile went on in the page, perhaps with a password.
      else if (isFirst) field.dataset.isLeft = 'true';
    },
    async returnToTyping() {
      isInUse ||= (await wasInUse()) === 'true';
      if (!field.checkVisibility()) note(false);
      if (!isInUse) return;
      // A window that the host brings back is shown its tab once more.
      keyboard.noteFieldBeside({ target: field });
      field.dataset.isAwaited = 'true';
      await keyboard.toThisPage();
    },
  });
}
