import type { PageParts } from '../page-parts.ts';

export interface TypingPlace {
  /** Lets whoever typed here when the page before this one died go on, behind what they had. */
  returnToTyping(): Promise<void>;
}

/** Notes while somebody is in a field, which nobody could tell any more once this page's process has died. */
export function createTypingPlace(
  { keyboard, lifetime }: Pick<PageParts, 'keyboard' | 'lifetime'>,
  field: HTMLInputElement | HTMLTextAreaElement,
): TypingPlace {
  const key = `orvanta.in-use.${field.id}`;
  const wasInUse = sessionStorage.getItem(key) !== null;
  for (const type of ['focus', 'input'] as const)
    lifetime.listen(field, type, () => sessionStorage.setItem(key, 'true'));
  lifetime.listen(field, 'blur', () => {
    sessionStorage.removeItem(key);
    delete field.dataset.isAwaited;
  });

  return Object.freeze({
    async returnToTyping() {
      if (!wasInUse || !field.checkVisibility()) return;
      field.dataset.isAwaited = 'true';
      await keyboard.toThisPage();
    },
  });
}
