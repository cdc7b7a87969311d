import { hasCode, ignoreGone } from '../engine/errors.ts';
import type { FramePage } from '../internals.ts';
import type { Dialogs, MessageBoxAnswer, MessageBoxOptions } from '../types/index.ts';
import { createFileChoice } from './file-choice.ts';
import { askAgain, type GivenAnswer, showMessageBox } from './panels/message-box.in-page.ts';
import { closePanel } from './panels/panel-kit.in-page.ts';
import type { Panels } from './panels/panels.ts';

export function createDialogs(panels: Panels): Dialogs {
  async function message(options: MessageBoxOptions): Promise<MessageBoxAnswer> {
    const { kind = 'plain', title = '', detail = '', buttons, checkbox, fields = [], check } = options;
    const shown = buttons.length > 0 ? buttons : ['OK'];
    const { defaultButton = 0, page: asking } = options;

    async function ask(page: FramePage, id: string): Promise<GivenAnswer | undefined> {
      let answer = await page.call(showMessageBox, {
        id,
        kind,
        title,
        message: options.message,
        detail,
        buttons: shown,
        defaultButton,
        cancelButton: cancelButton(options),
        fields,
        isChecked: check !== undefined,
        leadingKeys: page.leadingKeys(),
        ...(asking && { pageArea: asking.state.bounds }),
        ...(checkbox && { checkbox: { label: checkbox.label, checked: checkbox.checked ?? false } }),
      });
      while (check && answer?.button === defaultButton) {
        const complaint = await check(answer.texts ?? []);
        if (complaint === undefined) break;
        answer = await page.call(askAgain, id, complaint);
      }
      if (check) await page.call(closePanel, id);
      return answer;
    }
    // Whoever sees the question gone may cause the next one at once, so by then it has to be answered.
    const given = await panels.show(options, ask, {
      waitsForKeyboard: false,
      comesByItself: true,
      leadsAway: ({ isPutOff = false }) => isPutOff,
      goesOnIn: (answer) =>
        !answer || answer.button === cancelButton(options) ? options.goesOnIn : undefined,
    });
    const closed = { button: cancelButton(options), checked: checkbox?.checked ?? false };
    const { clickedAt, ...answer }: GivenAnswer = given ?? closed;
    if (clickedAt) asking?.window.page.pointer({ type: 'click', ...clickedAt }).catch(ignoreGone);
    return answer;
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

/** The button that closing a question presses: never the one that does what it asks about. */
function cancelButton({ buttons, cancelButton }: MessageBoxOptions): number {
  if (cancelButton !== undefined) return cancelButton;
  const named = buttons.findIndex((label) => /^(cancel|no|close|not now)$/i.test(label));
  return named === -1 ? Math.max(buttons.length - 1, 0) : named;
}
