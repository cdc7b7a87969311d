import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { extractText } from 'unpdf';

import { startTestSite } from '#shell/testing/test-site.ts';
import { accessibilityFindings } from '../../apps/desktop-agent/renderer/testing/accessibility.ts';
import { answeredPlan, conversationPlan } from '../../services/hosted/ai/conversation-plan.ts';
import { said, say } from '../fixture/conversation.ts';
import { expect } from '../fixture/test.ts';
import { test } from '../page-tools/browsing-fixture.ts';

test('an answer is saved as a PDF that loses nothing of a long line', async ({ desk, service }) => {
  const { ui, application, folder } = desk;
  const answer = `Kettles boil water.\n\n\`\`\`\n${'fill(); '.repeat(60)}pour();\n\`\`\``;
  const data = conversationPlan({
    status: 'ready',
    action: 'export_conversation_pdf',
    task: {},
    effect: 'read',
  });
  service.reply('planConversationTurn', ({ facts }) =>
    (facts as { message: string }).message.includes('PDF')
      ? { result: { ok: true, data } }
      : answeredPlan(facts, answer),
  );
  await say(ui, 'How do kettles work?', 'start-command');
  await ui.getByLabel('Give feedback on this answer').waitFor();
  await say(ui, 'Save that as a PDF');
  await ui.locator('.report-pdf-download.is-explicit').press('Enter');
  await application.press('Save');
  await ui.getByRole('button', { name: 'Open PDF' }).waitFor();

  const [name = ''] = await readdir(folder);
  const { text } = await extractText(new Uint8Array(await readFile(join(folder, name))), {
    mergePages: true,
  });
  expect(text).toMatch(/^Kettles boil water\.\s+(fill\(\);\s+){60}pour\(\);$/);
});

test('a card of Home leads to a website, a question about it, and feedback', async ({ desk: { ui } }) => {
  await using site = await startTestSite({ '/': '<title>Visit</title><p>Tickets cost 12 euros.' });
  await ui.locator('#start-command:focus').waitFor();
  await ui.locator('[data-home-browser]').press('Enter');
  await ui.locator('#browser-address:focus').waitFor();
  await ui.keyboard.type(site.origin);
  await ui.keyboard.press('Enter');
  await expect.poll(() => said(ui)).toEqual(['What would you like to know about this website?']);

  await ui.locator('#command:focus').waitFor();
  await say(ui, 'What do tickets cost?');
  await expect.poll(async () => (await said(ui)).at(-1)).toBe('Tickets cost 12 euros.');
  await ui.getByRole('button', { name: 'More chat actions' }).press('Enter');
  expect(await accessibilityFindings(ui, '.task-chat')).toEqual([]);
  await ui.getByRole('menuitem', { name: 'Give task feedback' }).press('Enter');
  expect(await ui.getByLabel('Task context').inputValue()).toContain('You: What do tickets cost?');
});
