import type { IsolatedEnd } from './isolated-end.in-page.ts';

/**
 * Sends a form with a body as a plain press would, also with Ctrl or Shift held. The engine makes the new tab or window
 * that these ask for with the address alone, and the server would get nothing of what was written.
 */
export function sendFormsWhole(end: IsolatedEnd): void {
  let isModified = false;

  function notePress(event: MouseEvent | KeyboardEvent): void {
    isModified = event.ctrlKey || event.shiftKey || event.metaKey || event.altKey;
    // The form is sent before anything else runs.
    if (isModified) setTimeout(() => (isModified = false));
  }
  end.listen('click', notePress, true);
  end.listen('keypress', notePress, true);
  end.listen(
    'submit',
    (event) => {
      const { target: form, submitter } = event;
      if (!isModified || !event.isTrusted || !(form instanceof HTMLFormElement)) return;
      const method = submitter?.getAttribute('formmethod') ?? form.getAttribute('method');
      if (method?.toLowerCase() !== 'post') return;
      // The page hears only of the one that counts.
      event.preventDefault();
      event.stopImmediatePropagation();
      setTimeout(() => form.requestSubmit(submitter));
    },
    true,
  );
}
