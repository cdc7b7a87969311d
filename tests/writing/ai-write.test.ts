import type { Page } from 'playwright-core';
import type { EditorCommandMessage } from '#shared/writing/editor.ts';
import type { WritingPanelApi } from '#shared/writing/panel.ts';
import { expect } from '../fixture/test.ts';
import { test } from '../page-tools/browsing-fixture.ts';

const PLACE = { left: 200, top: 120, width: 400, height: 60 };

/** Adds a plain text area to the window's page, which opens the panel for it and answers as any editor does. */
async function addEditor(ui: Page): Promise<void> {
  await ui.evaluate((place) => {
    const field = document.createElement('textarea');
    field.id = 'draft';
    field.style.cssText = `position:fixed;z-index:99;${Object.entries(place)
      .map(([name, size]) => `${name}:${size}px`)
      .join(';')}`;
    document.body.append(field);
    // At once, since a press counts only for a moment.
    field.addEventListener('click', () => {
      const request = { editorId: 'draft', private: false, toggle: false, rect: place };
      void window.orvanBrowser?.openWritingComposer?.(request);
    });
    let before: string | undefined;

    function answer(command: EditorCommandMessage) {
      const text = field.value;
      const mode = 'draft' as const;
      const whole = { hasSelection: false, hasDraft: text !== '', canUndo: before !== undefined };
      switch (command.type) {
        case 'summary':
          return { ok: true, mode, words: 5, chars: text.length, preview: '', ...whole } as const;
        case 'capture':
          return { ok: true, id: 'only', mode, text, field: {} } as const;
        case 'apply':
          before = text;
          field.value = command.text;
          return { ok: true, mode, insert: false, words: 3 } as const;
        case 'undo':
          field.value = before ?? text;
          before = undefined;
          return { ok: true } as const;
        default:
          return { ok: true } as const;
      }
    }
    window.orvanBrowser?.onWritingComposerCommand?.((command) => {
      void window.orvanBrowser?.replyWritingComposer?.({ id: command.id, result: answer(command) });
    });
  }, PLACE);
}

test('a text is rewritten, applied and undone, and nothing is sent without a press in the panel', async ({
  desk,
  service,
}) => {
  const { ui } = desk;
  const sent = () => service.requestsTo('/ai/operations/rewriteWritingWithAI').length;
  service.reply('rewriteWritingWithAI', {
    result: { ok: true, data: { text: 'He and I are going tomorrow.' } },
  });
  await addEditor(ui);
  const draft = ui.locator('#draft');
  await draft.fill('Me and him goes tomorrow.');
  await draft.click();
  const panel = await desk.find('AI Write');
  await panel.getByText('5 words').waitFor();
  const byScript = await panel.evaluate(() =>
    (window as unknown as { orvanWritingPanel: WritingPanelApi }).orvanWritingPanel.run({
      action: 'fix_grammar',
      choice: 'auto',
    }),
  );
  expect(byScript).toEqual({ status: 'denied', reason: 'no_user_action' });

  const fix = panel.getByRole('button', { name: 'Fix mistakes' });
  await fix.click();
  await panel.getByText('3 words changed in your prompt.').waitFor();
  expect(await draft.inputValue()).toBe('He and I are going tomorrow.');
  await panel.getByRole('button', { name: 'Undo' }).click();
  await panel.getByText('Your original text is back.', { exact: true }).waitFor();
  expect(await draft.inputValue()).toBe('Me and him goes tomorrow.');

  await draft.fill('Please pay with 4111 1111 1111 1111.');
  await fix.click();
  await panel.getByText("AI Write isn't available in this field.").waitFor();
  expect(sent()).toBe(1);
}, 150_000);
