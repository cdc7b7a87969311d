import type { WritingPanelApi } from '#shared/writing/panel.ts';
import { startTestSite } from '#shell/testing/test-site.ts';
import { expect } from '../fixture/test.ts';
import { test } from '../page-tools/browsing-fixture.ts';

test('a prompt is rewritten, and nothing is sent without a press in the panel', async ({ desk, service }) => {
  const { ui } = desk;
  const sent = () => service.requestsTo('/ai/operations/rewriteWritingWithAI').length;
  const [first, second] = ['He and I are going tomorrow.', 'We are going tomorrow.'];
  const written = (text: string) => ({ result: { ok: true, data: { text } } });
  service.reply('rewriteWritingWithAI', written(first), written(second), written(first));
  const draft = ui.locator('#start-command');
  await draft.fill('Me and him goes tomorrow.');
  await draft.click();
  await draft.evaluate((field) => (field as HTMLTextAreaElement).setSelectionRange(6, 6));
  await ui.getByRole('button', { name: 'AI Write', exact: true }).click();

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
  await panel.getByText('4 words changed in your prompt.').waitFor();
  expect(await draft.inputValue()).toBe(first);
  await fix.click();
  await expect.poll(() => draft.inputValue()).toBe(second);
  await panel.getByRole('button', { name: 'Undo' }).click();
  await panel.getByText('Your text is as it was before the last change.', { exact: true }).waitFor();
  expect(await draft.inputValue()).toBe(first);
  await panel.getByRole('button', { name: 'Undo' }).click();
  await panel.getByText('Your original text is back.', { exact: true }).waitFor();
  expect(await draft.inputValue()).toBe('Me and him goes tomorrow.');
  await draft.press('!');
  expect(await draft.inputValue()).toBe('Me and! him goes tomorrow.');
  await draft.press('Backspace');
  await fix.click();
  await expect.poll(() => draft.inputValue()).toBe(first);
  await draft.press('ControlOrMeta+z');
  await expect.poll(() => draft.inputValue()).toBe('Me and him goes tomorrow.');
  const caret = () => draft.evaluate((field) => (field as HTMLTextAreaElement).selectionEnd);
  await expect.poll(caret).toBe(6);

  await draft.fill('Please pay with 4111 1111 1111 1111.');
  await fix.click();
  await panel.getByRole('main').getByText('This text holds what looks like a card number').waitFor();
  expect(sent()).toBe(3);
});

test('the fields of websites are offered what the settings allow', async ({ desk, service }) => {
  const { ui } = desk;
  const answer = { result: { ok: true, data: { text: 'He and I are going tomorrow.' } } };
  service.reply('rewriteWritingWithAI', answer);
  await using site = await startTestSite({
    '/': '<title>Letter</title><textarea id="letter" style="margin: 100px; width: 400px; height: 90px"></textarea>',
  });
  const page = await desk.visit(`${site.origin}/`);
  const letter = page.locator('#letter');
  await letter.fill('Me and him goes tomorrow.');
  await letter.click();
  expect(await page.locator('orvanta-writing').count()).toBe(0);

  await ui.evaluate(() => window.orvanBrowser?.updateWritingAgent?.({ enabled: true }));
  await page.locator('orvanta-writing').waitFor({ state: 'attached' });
  // Made ready while the person is still typing.
  const panel = await desk.find('AI Write');
  await panel.waitForLoadState();
  await page.keyboard.press('Alt+Shift+KeyA');
  await panel.getByText('5 words').waitFor();
  // As somebody types who doesn't wait for the card to go. It has the keyboard since it was opened; a press in it gives
  // that back to the text, and Escape belongs there then.
  await Promise.all([panel.keyboard.press('Escape'), page.keyboard.press('!')]);
  await expect.poll(() => letter.inputValue()).toBe('Me and him goes tomorrow.!');

  await page.keyboard.press('Alt+Shift+KeyA');
  await panel.getByRole('button', { name: 'Fix mistakes' }).click();
  await expect.poll(() => letter.inputValue()).toBe('He and I are going tomorrow.');
  await panel.getByRole('button', { name: 'Undo' }).click();
  await expect.poll(() => letter.inputValue()).toBe('Me and him goes tomorrow.!');
});
