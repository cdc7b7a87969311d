import type { PageParts } from '../page-parts.ts';

export interface TypingPlace {
  /** Keeps the keyboard from the page that is about to be shown: what is typed meanwhile would go into its fields. */
  keepFromPage(pageId: string): Promise<void>;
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
  let isInUse = false;
  function note(isNow: boolean): void {
    if (isInUse === isNow) return;
    isInUse = isNow;
    void host?.keepUnsentFields?.(key, {}, isNow ? { isInUse: 'true' } : {});
  }
  for (const type of ['focus', 'input'] as const) lifetime.listen(field, type, () => note(true));
  lifetime.listen(field, 'blur', () => {
    note(false);
    delete field.dataset.isAwaited;
  });

  return Object.freeze({
    async keepFromPage(pageId: string) {
      if ((await left)?.fields.isInUse) keyboard.expectFieldBeside(pageId, field);
    },
    async returnToTyping() {
      isInUse ||= (await left)?.fields.isInUse !== undefined;
      if (!field.checkVisibility()) note(false);
      if (!isInUse) return;
      // A window that the host brings back is shown its tab once more.
      keyboard.noteFieldBeside({ target: field });
      field.dataset.isAwaited = 'true';
      await keyboard.toThisPage();
    },
  });
}
