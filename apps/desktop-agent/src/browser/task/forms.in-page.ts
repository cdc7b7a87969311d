/**
 * Makes forms that would send themselves into a new page do so in their own, where the request can be held, or lets them
 * go again.
 */
export function keepFormsHere(isKept: boolean): void {
  const KEPT = Symbol.for('orvan.formSubmit');
  const forms: HTMLFormElement & { [KEPT]?: () => void } = HTMLFormElement.prototype;
  const stop = forms[KEPT];
  if (!isKept) {
    stop?.();
    return;
  }
  if (stop) return;

  function keep(form: HTMLFormElement, submitter: HTMLElement | null = null): void {
    const [owner, name] = submitter?.hasAttribute('formtarget')
      ? ([submitter, 'formtarget'] as const)
      : ([form, 'target'] as const);
    const own = owner.getAttribute(name);
    const target = own ?? document.querySelector('base')?.target;
    const isFrame = [...document.querySelectorAll('iframe')].some((frame) => frame.name === target);
    if (!target || isFrame || /^_(?:self|parent|top)$/i.test(target)) return;
    owner.setAttribute(name, '_self');
    setTimeout(() => (own === null ? owner.removeAttribute(name) : owner.setAttribute(name, own)));
  }

  const { submit } = forms;
  const onSubmit = ({ target, submitter }: SubmitEvent) => keep(target as HTMLFormElement, submitter);
  window.addEventListener('submit', onSubmit, true);
  // This way there is no event.
  forms.submit = function () {
    if (forms[KEPT]) keep(this);
    submit.call(this);
  };
  forms[KEPT] = () => {
    window.removeEventListener('submit', onSubmit, true);
    forms.submit = submit;
    delete forms[KEPT];
  };
}

/** Whether a press on it may send a form, be it by a script, or something else. A field only holds what is sent. */
export function pressedPart(element: Element): 'form' | 'field' | 'page' {
  const fields = 'label, select, textarea, input:not([type="submit"], [type="image"], [type="button"])';
  if (element.closest(fields)) return 'field';
  const button = element.closest<HTMLButtonElement | HTMLInputElement>('button, input');
  return (button?.form ?? element.closest('form')) ? 'form' : 'page';
}

/** What was pressed last, when that opens a page of its own. A form that is not valid sends nothing. */
export function pressedOpener(): 'link' | 'form' | null {
  const pressed = document.activeElement;
  if (pressed?.matches('a[href][target="_blank"]:not([download])')) return 'link';
  if (!(pressed instanceof HTMLButtonElement || pressed instanceof HTMLInputElement)) return null;
  const { form, type } = pressed;
  const target = pressed.getAttribute('formtarget') ?? form?.getAttribute('target');
  return type === 'submit' && target === '_blank' && form?.matches(':valid') ? 'form' : null;
}
