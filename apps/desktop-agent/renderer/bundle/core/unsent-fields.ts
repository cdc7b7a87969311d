// What was typed into our own forms and not sent, for the next time that they are shown.
import type { RefObject } from 'preact';
import { useLayoutEffect } from 'preact/hooks';
import { isSecretField } from '#shared/browser/sensitive-fields.ts';
import type { UnsentFieldTexts } from '#shared/tasks/unsent-text.ts';

export interface UnsentForms {
  /**
   * Without any field the form is forgotten. One that the person has emptied is a field, too. What is `secret` ends with
   * the application.
   */
  keep(form: string, fields: UnsentFieldTexts, secret?: UnsentFieldTexts): void;
  /** The newest: it may have gone to another window with its tab. `own` is what the page knows, if nobody can tell. */
  read(form: string, own?: UnsentFieldTexts): Promise<UnsentFieldTexts>;
}

/** Keeps what is typed into forms with the host, so that it outlives their page and the application. */
export const unsentForms: UnsentForms = {
  keep: (form, fields, secret = {}) => void window.orvanBrowser?.keepUnsentFields?.(form, fields, secret),
  async read(form, own = {}) {
    const answer = await window.orvanBrowser?.readUnsentFields?.(form).catch(() => null);
    return answer?.fields ?? own;
  },
};

/** Keeps what is typed into forms that were opened beside a website, but on no disk: that must not name it. */
export const unsentFormsOfSites: UnsentForms = {
  keep: (form, fields, secret) => unsentForms.keep(form, {}, { ...fields, ...secret }),
  read: unsentForms.read,
};

/** The fields that hold a text, for forms that begin empty. */
export const filledFields = (fields: UnsentFieldTexts): UnsentFieldTexts =>
  Object.fromEntries(Object.entries(fields).filter(([, text]) => text !== ''));

const isKept = (field: Element): field is HTMLInputElement | HTMLTextAreaElement =>
  (field instanceof HTMLTextAreaElement ||
    (field instanceof HTMLInputElement && /^(?:text|url|email|tel|date|password)$/.test(field.type))) &&
  field.name !== '';

/**
 * Keeps what is typed into the fields of this element under the form's name, and fills them with it when they are drawn
 * again. Whoever sends the form forgets it. Secrets are on no disk.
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
        field.closest('details')?.setAttribute('open', '');
      }
    }

    function keep(): void {
      const [secret = [], others = []] = [true, false].map((isSecret) =>
        fields().filter((field) => isSecretField(field) === isSecret),
      );
      forms.keep(form, textsIn(others), textsIn(secret));
    }

    element.addEventListener('input', keep);
    void fill();
    return () => element.removeEventListener('input', keep);
  }, [form]);
}

const textsIn = (fields: readonly (HTMLInputElement | HTMLTextAreaElement)[]) =>
  filledFields(Object.fromEntries(fields.map(({ name, value }) => [name, value])));
