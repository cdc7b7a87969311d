import { hasCode } from '../engine/errors.ts';
import type { FramePage } from '../internals.ts';
import type { Dialogs, MessageBoxAnswer, MessageBoxOptions } from '../types/index.ts';
import { createFileChoice } from './file-choice.ts';
import { showMessageBox } from './panels/message-box.in-page.ts';
import type { Panels } from './panels/panels.ts';

export function createDialogs(panels: Panels): Dialogs {
  async function message(options: MessageBoxOptions): Promise<MessageBoxAnswer> {
    const { kind = 'plain', title = '', detail = '', buttons, checkbox, fields = [] } = options;
    const shown = buttons.length > 0 ? buttons : ['OK'];
    const ask = (page: FramePage, id: string) =>
      page.call(showMessageBox, {
        id,
        kind,
        title,
        message: options.message,
        detail,
        buttons: shown,
        defaultButton: options.defaultButton ?? 0,
        cancelButton: cancelButton(options),
        fields,
        ...(checkbox && { checkbox: { label: checkbox.label, checked: checkbox.checked ?? false } }),
      });
    // Whoever sees the question gone may cause the next one at once, so by then it has to be answered.
    const answer = await panels.show(options, ask, { waitsForKeyboard: false });
    return answer ?? { button: cancelButton(options), checked: checkbox?.checked ?? false };
  }

  async function error(title: string, text: string): Promise<void> {
    try {
      await message({ kind: 'error', title, message: text, buttons: ['OK'] });
    } catch (failure) {
      // Without an engine there is nothing to show it with.
      if (!hasCode(failure, 'gone')) throw failure;
    }
  }

  return Object.freeze({ ...createFileChoice(panels, message), message, error });
}

/** Closing a question must never do what it asks about. */
function cancelButton({ buttons, cancelButton }: MessageBoxOptions): number {
  if (cancelButton !== undefined) return cancelButton;
  const named = buttons.findIndex((label) => /^(cancel|no|close|not now)$/i.test(label));
  return named === -1 ? Math.max(buttons.length - 1, 0) : named;
}
