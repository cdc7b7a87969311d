import type { PanelKit } from './panel-kit.in-page.ts';

export interface MessageBoxSettings {
  readonly id: string;
  readonly kind: string;
  readonly title: string;
  readonly message: string;
  readonly detail: string;
  readonly buttons: readonly string[];
  readonly defaultButton: number;
  readonly checkbox?: { readonly label: string; readonly checked: boolean };
}

export function showMessageBox(
  settings: MessageBoxSettings,
): Promise<{ button: number; checked: boolean } | undefined> {
  const { open, element } = (globalThis as unknown as { shellPanels: PanelKit }).shellPanels;
  const { id, kind, title, message, detail, buttons, defaultButton, checkbox } = settings;

  return open(id, `message-box ${kind}`, ({ dialog, answer }) => {
    const box = element('input', { type: 'checkbox', checked: checkbox?.checked ?? false });
    dialog.setAttribute('role', 'alertdialog');
    dialog.setAttribute('aria-label', title || message);
    dialog.append(
      element('h1', { textContent: title, hidden: title === '' }),
      element('p', { className: 'message', textContent: message }),
      element('p', { className: 'detail', textContent: detail, hidden: detail === '' }),
      element('label', { hidden: checkbox === undefined }, box, checkbox?.label ?? ''),
      element(
        'footer',
        {},
        ...buttons.map((label, button) =>
          element('button', {
            textContent: label,
            className: button === defaultButton ? 'default' : '',
            autofocus: button === defaultButton,
            onclick: () => answer({ button, checked: box.checked }),
          }),
        ),
      ),
    );
  });
}
