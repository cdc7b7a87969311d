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

/** Notes from now on whether anybody presses something, or no longer does. What a script does doesn't count. */
export function noticePresses(isNoticed: boolean): void {
  const KEY = Symbol.for('orvan.pressed');
  const scope: { [KEY]?: boolean | null } = window as object;
  const isHeard = KEY in scope;
  scope[KEY] = isNoticed ? false : null;
  const note = ({ isTrusted }: Event) => {
    if (isTrusted && scope[KEY] === false) scope[KEY] = true;
  };
  if (!isHeard) for (const type of ['keydown', 'pointerdown']) window.addEventListener(type, note, true);
}

export function wasPressed(): boolean {
  const KEY = Symbol.for('orvan.pressed');
  return (window as { [KEY]?: boolean })[KEY] === true;
}

/** Sends what the page has sent before, as it did. False where no answer came, or the site refused it. */
export async function sendAgain(request: {
  readonly method: string;
  readonly url: string;
  readonly headers: Record<string, string>;
  readonly body: string | null;
}): Promise<boolean> {
  const { url, body, ...init } = request;
  const bytes = body === null ? null : Uint8Array.from(atob(body), (letter) => letter.charCodeAt(0));
  const credentials = new URL(url).hostname === location.hostname ? 'include' : 'same-origin';
  return fetch(url, { ...init, body: bytes, credentials }).then(
    ({ ok }) => ok,
    () => false,
  );
}

/** Whether a press on it only changes what a field holds. */
export function isPartOfField(element: Element): boolean {
  return (
    element.closest(
      'label, select, textarea, input:not([type="submit"], [type="image"], [type="button"])',
    ) !== null
  );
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
