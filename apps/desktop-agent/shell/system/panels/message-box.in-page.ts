import type { Bounds, KeyRule, KeyStroke, MessageBoxAnswer, Point, TextField } from '../../types/index.ts';
import type { PanelKit } from './panel-kit.in-page.ts';

export interface MessageBoxSettings {
  readonly id: string;
  readonly kind: string;
  readonly title: string;
  readonly message: string;
  readonly detail: string;
  readonly buttons: readonly string[];
  readonly defaultButton: number;
  readonly cancelButton: number;
  readonly fields: readonly TextField[];
  /** The answer is checked, so the box stays until somebody closes it. */
  readonly isChecked: boolean;
  readonly checkbox?: { readonly label: string; readonly checked: boolean };
  /** Keys that lead to another page. They put the question off, and act as if it had not been there. */
  readonly leadingKeys: readonly KeyRule[];
  /** Of the page that asks, in the window. A click beside it does the same. */
  readonly pageArea?: Bounds;
}

export interface GivenAnswer extends MessageBoxAnswer {
  /** The click was meant for what is there in the window. */
  readonly clickedAt?: Point;
}

export function showMessageBox(settings: MessageBoxSettings): Promise<GivenAnswer | undefined> {
  const { open, element, retries } = (globalThis as unknown as { shellPanels: PanelKit }).shellPanels;
  const { id, kind, title, message, detail, buttons, defaultButton, cancelButton, checkbox } = settings;
  // As in the application's own dialogs: the way out comes first, and what Enter does last.
  const place = (button: number) => (button === cancelButton ? -1 : Number(button === defaultButton));
  const order = [...buttons.keys()].sort((one, other) => place(one) - place(other));

  let pressed = Promise.withResolvers<GivenAnswer>();
  const next = () => Promise.race([pressed.promise, closed]);
  const isIn = (area: Bounds, { x, y }: Point) =>
    x >= area.x && x < area.x + area.width && y >= area.y && y < area.y + area.height;

  const closed: Promise<GivenAnswer | undefined> = open(id, `message-box ${kind}`, (panel) => {
    const { dialog, answer } = panel;
    const box = element('input', { type: 'checkbox', checked: checkbox?.checked ?? false });
    const inputs = settings.fields.map(({ label, value = '', secret = false, maxLength = 10_000 }) =>
      element('input', { type: secret ? 'password' : 'text', value, maxLength, ariaLabel: label || message }),
    );
    const complaint = element('p', { className: 'problem', role: 'alert', hidden: !settings.isChecked });
    function press(button: number): void {
      const texts = inputs.map(({ value }) => value);
      const given = { button, checked: box.checked, ...(inputs.length > 0 && { texts }) };
      if (settings.isChecked && button === defaultButton) {
        setWaiting(true);
        pressed.resolve(given);
      } else answer(given);
    }
    function setWaiting(isWaiting: boolean): void {
      for (const control of [...inputs, ...controls.slice(-1)]) control.disabled = isWaiting;
      if (isWaiting) complaint.textContent = '';
    }
    retries.set(id, (text) => {
      pressed = Promise.withResolvers();
      setWaiting(false);
      complaint.textContent = text;
      for (const input of inputs) input.value = '';
      inputs[0]?.focus();
      return next();
    });
    const controls = order.map((button) =>
      element('button', {
        textContent: buttons[button] ?? '',
        className: button === defaultButton ? 'default' : '',
        autofocus: button === defaultButton && inputs.length === 0,
        onclick: () => press(button),
        // Enter answers when it is let go: held any longer, it would press what has the keyboard after this.
        onkeydown(event) {
          if (event.key === 'Enter') event.preventDefault();
        },
        onkeyup({ key }) {
          if (key === 'Enter') press(button);
        },
      }),
    );
    for (const [index, input] of inputs.entries()) {
      input.autofocus = index === 0;
      // Typing replaces what is proposed.
      if (!settings.fields[index]?.isBegun)
        input.addEventListener('focus', () => input.select(), { once: true });
      input.onkeydown = ({ key, isComposing }) => {
        if (key === 'Enter' && !isComposing) press(defaultButton);
      };
    }
    dialog.addEventListener('browser-key', (event) => {
      const pressed = (event as CustomEvent<Required<KeyStroke>>).detail;
      const leads = settings.leadingKeys.some(
        ({ key, ...modifiers }) =>
          key?.toLowerCase() === pressed.key.toLowerCase() &&
          (['control', 'alt', 'shift', 'meta'] as const).every(
            (name) => modifiers[name] === undefined || modifiers[name] === pressed[name],
          ),
      );
      if (leads) putOff();
    });
    dialog.addEventListener(
      'click',
      ({ target, clientX, clientY }) => {
        const { pageArea } = settings;
        const pointer = { x: clientX, y: clientY };
        const window = document.querySelector('main')?.getBoundingClientRect();
        if (target !== dialog || !pageArea || !window || !isIn(window, pointer)) return;
        const at = { x: clientX - window.x, y: clientY - window.y };
        if (!isIn(pageArea, at) && !isIn(dialog.getBoundingClientRect(), pointer)) putOff(at);
      },
      true,
    );
    function putOff(clickedAt?: Point): void {
      const texts = inputs.map(({ value }) => value);
      const given = { button: cancelButton, checked: false, isPutOff: true, texts };
      answer({ ...given, ...(clickedAt && { clickedAt }) });
    }
    dialog.setAttribute('role', 'alertdialog');
    dialog.setAttribute('aria-label', title || message);
    dialog.append(
      element('h1', { textContent: title, hidden: title === '' || title === message }),
      element('p', { className: 'message', textContent: message }),
      element('p', { className: 'detail', textContent: detail, hidden: detail === '' }),
      element('label', { hidden: checkbox === undefined }, box, checkbox?.label ?? ''),
      ...inputs.map((input, index) =>
        element('label', { className: 'field' }, settings.fields[index]?.label ?? '', input),
      ),
      complaint,
      element('footer', {}, ...controls),
    );
  });
  void closed.then(() => retries.delete(id));
  return next();
}

/** Asks again, with what was wrong with the answer. Nothing when the box has been closed meanwhile. */
export async function askAgain(id: string, complaint: string): Promise<MessageBoxAnswer | undefined> {
  const { retries } = (globalThis as unknown as { shellPanels: PanelKit }).shellPanels;
  return (await retries.get(id)?.(complaint)) as MessageBoxAnswer | undefined;
}
