import type { Page } from 'playwright-core';
import { membersOf } from '#shared/checks.ts';
import { conversationPlan } from '../../services/hosted/ai/conversation-plan.ts';
import type { HostedService } from '../../services/hosted/start-hosted-service.ts';

export const SLOW = { timeout: 300_000 };
export const PATIENT = { timeout: 60_000 };

/** Opens an address in a new tab, as a person does. */
export async function visit(ui: Page, url: string, title: string): Promise<void> {
  await ui.click('#browser-tab-new');
  await ui.locator('#browser-address:focus').waitFor();
  await ui.fill('#browser-address', url);
  await ui.keyboard.press('Enter');
  await ui.getByRole('tab', { name: title, selected: true }).waitFor();
}

export const openAsk = (ui: Page) => ui.getByRole('button', { name: 'Ask Orvanta about this page' }).click();

export async function ask(panel: Page, text: string): Promise<void> {
  await panel.fill('#browser-assistant-command', text);
  await panel.press('#browser-assistant-command', 'Enter');
}

/** The questions and answers that the panel shows. */
export const asked = (panel: Page) => () =>
  panel
    .locator('#browser-assistant-message-list :is(.message-markdown, [data-message-copy-body])')
    .allInnerTexts();

/** Every answer begins with "Well," and repeats its question. One that says "slowly" ends when the test lets it. */
export function echoAnswers(service: HostedService): { finish(): void } {
  const gate = Promise.withResolvers<void>();
  const plan = conversationPlan({ status: 'ready', action: 'direct_answer' });
  let question = '';
  service.reply('planConversationTurn', ({ facts }) => {
    question = String(membersOf(facts).message);
    return { result: { ok: true, data: plan }, snapshots: ['Well,'] };
  });
  async function answer() {
    const text = `Well, ${question}`;
    if (text.includes('slowly')) await gate.promise;
    return { result: { ok: true, source: 'model', data: { answer: text, sources: [] } }, snapshots: [text] };
  }
  service.reply('answerWithOpenAI', answer);
  service.reply('answerAskPageWithAI', answer);
  return { finish: gate.resolve };
}
