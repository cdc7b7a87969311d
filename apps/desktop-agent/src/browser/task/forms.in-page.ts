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

/**
 * Notes how the forms and their buttons stand before a press, and with `isRefused` has them so again. Many pages switch a
 * form off once it is on its way, so that it goes only once, and wait for the next page to come.
 */
export async function keepFormsUsable(isRefused: boolean): Promise<void> {
  const NOTED = Symbol.for('orvan.formsBefore');
  /** Some pages wait a moment, so that the button itself is sent, too. */
  const SWITCHED_WITHIN_MS = 50;
  interface Noted {
    readonly attributes: ReadonlyMap<string, string>;
    /** Of a button without parts. It may say "Please wait" by now. */
    readonly label: string | null;
  }
  const scope: { [NOTED]?: ReadonlyMap<Element, Noted> } = window as object;
  const attributesOf = (element: Element) =>
    new Map([...element.attributes].map(({ name, value }) => [name, value]));
  const labelOf = (element: Element) =>
    element instanceof HTMLButtonElement && element.childElementCount === 0 ? element.textContent : null;
  if (!isRefused) {
    const controls = [...document.querySelectorAll('form, form button, form input[type="submit"]')];
    scope[NOTED] = new Map(
      controls.map((one) => [one, { attributes: attributesOf(one), label: labelOf(one) }]),
    );
    return;
  }
  await new Promise((resolve) => setTimeout(resolve, SWITCHED_WITHIN_MS));
  for (const [element, { attributes, label }] of scope[NOTED] ?? []) {
    for (const name of attributesOf(element).keys()) if (!attributes.has(name)) element.removeAttribute(name);
    for (const [name, value] of attributes)
      if (element.getAttribute(name) !== value) element.setAttribute(name, value);
    if (label !== null && labelOf(element) !== label) element.textContent = label;
  }
}

/** Lets the page be left without a question, for a moment. */
export function leaveUnasked(): void {
  const { onbeforeunload } = window;
  const events = BeforeUnloadEvent.prototype;
  if (Object.hasOwn(events, 'preventDefault')) return;
  const returnValue = Object.getOwnPropertyDescriptor(events, 'returnValue')!;
  const keepSilent = () => {};
  window.onbeforeunload = keepSilent;
  Object.defineProperties(events, {
    preventDefault: { value() {}, configurable: true },
    returnValue: { get: () => '', set() {}, configurable: true },
  });
  // The page may still be there then.
  setTimeout(() => {
    // Many pages take it away themselves once they have sent something.
    if (window.onbeforeunload === keepSilent) window.onbeforeunload = onbeforeunload;
    Reflect.deleteProperty(events, 'preventDefault');
    Object.defineProperty(events, 'returnValue', returnValue);
  }, 6000);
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

/** Waits until somebody presses anything. */
export function awaitPress(): Promise<void> {
  const KEY = Symbol.for('orvan.nextPress');
  const TYPES = ['keydown', 'pointerdown'];
  const scope: { [KEY]?: Promise<void> | undefined } = window as object;
  scope[KEY] ??= new Promise((resolve) => {
    const note = ({ isTrusted }: Event) => {
      if (!isTrusted) return;
      for (const type of TYPES) window.removeEventListener(type, note, true);
      delete scope[KEY];
      resolve();
    };
    for (const type of TYPES) window.addEventListener(type, note, true);
  });
  return scope[KEY];
}

/**
 * Waits until somebody presses the control, or sends the form of the field, and gives what stands in the fields then. A
 * form that is not valid sends nothing. The page may have made the control anew. What `isMoved` is waited for to be dropped
 * somewhere: a click on it only looks.
 */
export function awaitPressOn(control: Node, isMoved = false): Promise<string[]> {
  const TYPES = isMoved ? ['dragstart', 'drop'] : ['click', 'keydown'];
  const isField = control instanceof HTMLElement && control.matches('input, textarea, [contenteditable]');
  const nameOf = ({ nodeName, textContent }: Node) => `${nodeName} ${textContent}`;
  const name = nameOf(control);
  const isControl = (node: EventTarget) =>
    node === control || (!control.isConnected && node instanceof Element && nameOf(node) === name);

  let isDragged = false;
  return new Promise((resolve) => {
    function note(event: Event): void {
      if (!event.isTrusted) return;
      const path = event.composedPath();
      if (event.type === 'dragstart') isDragged = path.some(isControl);
      if (isMoved && !(event.type === 'drop' && isDragged)) return;
      const button = path.find(
        (node) => node instanceof HTMLButtonElement || node instanceof HTMLInputElement,
      );
      const isSubmit = button?.type === 'submit' || button?.type === 'image';
      const isForm = isField && isSubmit && button?.form?.contains(control);
      const isEnter =
        event instanceof KeyboardEvent && isField && event.key === 'Enter' && !event.isComposing;
      const isPress = event instanceof KeyboardEvent ? isEnter : !isField || isSubmit;
      if (!isMoved && !isForm && !(isPress && path.some(isControl))) return;
      const form = button?.form;
      if ((isSubmit || isEnter) && form && !form.noValidate && !form.matches(':valid')) return;
      for (const type of TYPES) window.removeEventListener(type, note, true);
      const roots = path.filter((node) => node instanceof Document || node instanceof ShadowRoot);
      const fields = roots.flatMap((root) => [
        ...root.querySelectorAll<HTMLElement & { value?: string }>(
          'input, textarea, select, [contenteditable]',
        ),
      ]);
      resolve(fields.map((field) => field.value ?? field.innerText));
    }
    // Enter in a form clicks its button, too.
    for (const type of TYPES) window.addEventListener(type, note, true);
  });
}

/** Waits until nobody can see a control any more, as when its dialog has closed. False when that takes too long. */
export function awaitClosing(control: Node, patienceMs: number): Promise<boolean> {
  const STEP_MS = 100;
  const shown = { opacityProperty: true, visibilityProperty: true };
  return new Promise((resolve) => {
    const end = Date.now() + patienceMs;
    const timer = setInterval(() => {
      const isClosed = !(control as Element).checkVisibility(shown);
      if (!isClosed && Date.now() < end) return;
      clearInterval(timer);
      resolve(isClosed);
    }, STEP_MS);
  });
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

/** Whether it is a box or switch that nothing else on its page sends: what that changes is saved at once, if at all. */
export function isSwitch(element: Element): boolean {
  const label = element.closest('label');
  const control = label?.control ?? element.closest('input');
  if (!(control instanceof HTMLInputElement) || control.type !== 'checkbox') return false;
  const sends = (one: Element) =>
    one.matches('button:not([type="button"], [type="reset"]), input[type="submit"]');
  return control.role === 'switch' || ![...(control.form?.elements ?? [])].some(sends);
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
