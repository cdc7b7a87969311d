import type { PageMethods } from '#shared/contracts/host.ts';
import { startTestSite } from '#shell/testing/test-site.ts';
import { answeredPlan } from '../../services/hosted/ai/conversation-plan.ts';
import { expect, test } from '../fixture/test.ts';

type HostInPage = { readonly orvanBrowser: Required<PageMethods> };

test('a turn about a tab goes ahead only while that tab shows what the user saw', {
  timeout: 240_000,
}, async ({ launch, service }) => {
  await using site = await startTestSite();
  const url = `${site.origin}/cart`;
  service.reply('planConversationTurn', ({ facts }) => answeredPlan(facts, 'Hello.'));
  service.reply('answerAskPageWithAI', { result: { ok: true, data: { answer: 'Hello.' } } });
  const page = await (await launch().firstWindow()).page();
  const { id } = await page.evaluate(
    (url) => (globalThis as unknown as HostInPage).orvanBrowser.create({ url, activate: false }),
    url,
  );

  const ask = (activeBrowserPageId: string, activeBrowserUrl: string) =>
    page.evaluate(
      async (tab) => {
        const turn = {
          ...tab,
          activePageContext: true,
          threadId: crypto.randomUUID(),
          message: 'Say hello.',
          privateSession: false,
        };
        const response = await window.OrvanApi.request('/api/agent-turn', { method: 'POST', body: turn });
        return response.text();
      },
      { activeBrowserPageId, activeBrowserUrl },
    );
  // The tab is still loading at first.
  await expect.poll(() => ask(id, url), { timeout: 60_000 }).toContain('"assistantMessage":"Hello."');
  expect(await ask(id, `${site.origin}/checkout`)).toContain('The requested browser tab has navigated.');
  expect(await ask('closed-long-ago', url)).toContain('The requested browser tab is unavailable.');
});
