// What was typed into our own forms and not sent, for the next time that they are shown.
import type { RefObject } from 'preact';
import { useLayoutEffect } from 'preact/hooks';
import { isSecretField } from '#shared/browser/sensitive-fields.ts';
import type { UnsentFieldTexts } from '#shared/tasks/unsent-text.ts';

export interface UnsentForms {
  /** Without any field the form is forgotten. One that the person has emptied is a field, too. */
  keep(form: string, fields: UnsentFieldTexts): void;
  read(form: string): Promise<UnsentFieldTexts>;
}

/** For a form whose fields say nothing without each other: another window that goes on with it keeps them all. */
export const forgetWholeForm = (form: string) => void window.orvanBrowser?.keepUnsentFields?.(form, null);

/** With the host, so that they outlive their page and the application. */
export const unsentForms: UnsentForms = {
  keep: (form, fields) => void window.orvanBrowser?.keepUnsentFields?.(form, fields),
  async read(form) {
    const answer = await window.orvanBrowser?.readUnsentFields?.(form).catch(() => null);
    return answer?.fields ?? {};
  },
};

const besideSites = new Map<string, UnsentFieldTexts>();

/** Only as long as this page: the disk must not name the websites that a form was opened beside. */
export const unsentFormsOfSites: UnsentForms = {
  keep: (form, fields) => void besideSites.set(form, fields),
  read: async (form) => besideSites.get(form) ?? {},
};

/** Only what holds a text: for forms that begin empty. */
export const filledFields = (fields: UnsentFieldTexts): UnsentFieldTexts =>
  Object.fromEntries(Object.entries(fields).filter(([, text]) => text !== ''));

const isKept = (field: Element): field is HTMLInputElement | HTMLTextAreaElement =>
  (field instanceof HTMLTextAreaElement ||
    (field instanceof HTMLInputElement && /^(?:text|url|email|tel|date)$/.test(field.type))) &&
  field.name !== '' &&
  !isSecretField(field);

/**
 * Keeps what is typed into the fields of this element under the form's name, and fills them with it when they are drawn
 * again. Whoever sends the form forgets it. Secrets are never kept.
 */
export function useUnsentFields(
  place: RefObject<HTMLElement | null>,
  form: string,
  forms: UnsentForms = unsentForms,
): void {
  useLayoutEffect(() => {
    const element = place.current;
    if (!element) return;
    const fields = () => [...element.querySelectorAll('input, textarea')].filter(isKept);

    async function fill(): Promise<void> {
      const kept = await forms.read(form);
      for (const field of fields()) {
        const text = kept[field.name];
        // Somebody may be typing already.
        if (!text || field.value !== field.defaultValue) continue;
        field.value = text;
        field.dispatchEvent(new Event('input', { bubbles: true }));
      }
    }

    const keep = () =>
      forms.keep(form, filledFields(Object.fromEntries(fields().map(({ name, value }) => [name, value]))));
    element.addEventListener('input', keep);
    void fill();
    return () => element.removeEventListener('input', keep);
  }, [form]);
}
