import type { MessageBoxAnswer, TextField } from '../../types/index.ts';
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
  readonly checkbox?: { readonly label: string; readonly checked: boolean };
}

export function showMessageBox(settings: MessageBoxSettings): Promise<MessageBoxAnswer | undefined> {
  const { open, element } = (globalThis as unknown as { shellPanels: PanelKit }).shellPanels;
  const { id, kind, title, message, detail, buttons, defaultButton, cancelButton, checkbox } = settings;
  // As in the application's own dialogs: the way out comes first, and what Enter does last.
  const place = (button: number) => (button === cancelButton ? -1 : Number(button === defaultButton));
  const order = [...buttons.keys()].sort((one, other) => place(one) - place(other));

  return open(id, `message-box ${kind}`, ({ dialog, answer }) => {
    const box = element('input', { type: 'checkbox', checked: checkbox?.checked ?? false });
    const inputs = settings.fields.map(({ label, value = '', secret = false }) =>
      element('input', { type: secret ? 'password' : 'text', value, ariaLabel: label || message }),
    );
    const press = (button: number) =>
      answer({
        button,
        checked: box.checked,
        ...(inputs.length > 0 && { texts: inputs.map(({ value }) => value) }),
      });
    const controls = order.map((button) =>
      element('button', {
        textContent: buttons[button] ?? '',
        className: button === defaultButton ? 'default' : '',
        autofocus: button === defaultButton && inputs.length === 0,
        onclick: () => press(button),
      }),
    );
    for (const [index, input] of inputs.entries()) {
      input.autofocus = index === 0;
      input.onkeydown = ({ key, isComposing }) => {
        if (key === 'Enter' && !isComposing) press(defaultButton);
      };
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
      element('footer', {}, ...controls),
    );
  });
}
