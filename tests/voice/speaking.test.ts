import { glob, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { ActionName } from '#shared/turns/action-names.ts';
import { startTestSite } from '#shell/testing/test-site.ts';
import { answeredPlan, conversationPlan } from '../../services/hosted/ai/conversation-plan.ts';
import type { HostedService } from '../../services/hosted/start-hosted-service.ts';
import { echoAnswers, openAsk, visit } from '../ask/ask-fixture.ts';
import { click, complete, scriptAgent } from '../browser/scripted-agent.ts';
import type { TestApplication } from '../fixture/application.ts';
import { said, say } from '../fixture/conversation.ts';
import { expect, test } from '../fixture/test.ts';
import { documentWith, openAddress, openAgents } from '../skills/agents-page.ts';
import { secondWindow } from '../tabs/tear-off.ts';
import { speakTo } from './microphone.ts';

const planned = (action: ActionName, task: Record<string, unknown>, effect = 'navigate') => ({
  result: { ok: true, data: conversationPlan({ status: 'ready', action, task, effect }) },
});

test('words land in their field in order, and a spoken "yes" approves only what was just asked', async ({
  application,
  service,
  userDataFolder,
}) => {
  const page = await (await application.firstWindow()).page();
  const speaker = await speakTo(page);
  const field = page.locator('#start-command');
  const hear = (...words: string[]) =>
    service.reply('voice.transcription', ...words.map((word) => ({ result: ` ${word} ` })));

  // A press ends the first recording, silence the second.
  hear('Buy milk', 'and bread');
  await page.getByRole('button', { name: 'Dictate a task' }).click();
  await speaker.speakWhile(() => page.getByRole('button', { name: 'Stop recording' }).click());
  await expect.poll(() => field.inputValue()).toBe('Buy milk');
  await expect.poll(speaker.isHeard).toBe(false);
  await page.getByRole('button', { name: 'Dictate a task' }).click();
  await speaker.utter();
  await expect.poll(() => field.inputValue()).toBe('Buy milk and bread');

  const write = planned('create_workspace_file', { path: 'list.txt', content: 'Milk' }, 'state_change');
  service.reply('planConversationTurn', write, write, ({ facts }) => answeredPlan(facts, 'At noon.'));
  service.reply(
    'interpretVoiceApproval',
    ...['reject', 'approve'].map((decision) => ({ result: { decision, confidence: 1 } })),
  );
  hear('Write a list', 'No', 'Write it after all', 'Yes', 'Yes');
  await page.getByRole('button', { name: 'Start a voice conversation' }).click();

  const answerTo = async (count: number) => {
    await speaker.utter();
    await expect.poll(async () => (await speaker.answers()).length).toBe(count);
    return (await speaker.answers()).at(-1) ?? '';
  };
  const question = await answerTo(1);
  expect(question).toMatch(/^I need your approval\. .+ Say yes, approve to proceed, or say cancel\.$/);
  expect(question).toContain('creating list.txt in your workspace');
  const written = async () => {
    const texts: string[] = [];
    for await (const file of glob('**/workspace/list.txt', { cwd: userDataFolder }))
      texts.push(await readFile(join(userDataFolder, file), 'utf8'));
    return texts;
  };
  // The microphone is open again, and it still stands there to what a "yes" would be said.
  await page.locator('#voice-mode-status').getByText('Say yes to approve, or cancel').waitFor();
  const step = page.locator('#voice-mode-panel').getByRole('heading', { name: 'Create list.txt' });
  await step.waitFor();
  await page.getByRole('button', { name: 'Minimize Ask by voice' }).click();
  expect(await answerTo(2)).toBe('Cancelled. I haven’t run the proposed action.');
  expect(await written()).toEqual([]);
  await answerTo(3);
  // Nothing is approved that is out of sight.
  await expect.poll(speaker.isHeard).toBe(true);
  expect(await step.isVisible()).toBe(true);
  expect(await answerTo(4)).toContain('Created');
  expect(await written()).toEqual(['Milk']);
  // Nothing waits any more, so the same word is only a message.
  expect(await answerTo(5)).toBe('At noon.');
  expect(service.requestsTo('/ai/operations/interpretVoiceApproval')).toHaveLength(2);

  // It listens again. Until then its buttons move.
  await expect.poll(speaker.isHeard).toBe(true);
  await page.locator('#assistant-dock-chat').click();
  await page.getByRole('button', { name: 'End voice mode' }).click();
  await expect.poll(speaker.isHeard).toBe(false);

  // The task tells what came of each step once, as after a press on its card.
  await page.getByRole('button', { name: 'Show recent tasks' }).click();
  await page.getByRole('button', { name: /^Write a list/ }).click();
  const asksLeave = expect.stringContaining('approve creating list.txt');
  const discarded = 'Proposal discarded. No changes were made.';
  const created = expect.stringContaining('Created list.txt');
  await expect
    .poll(() => said(page))
    .toEqual([
      ...['Write a list', asksLeave, discarded],
      ...['Write it after all', asksLeave, created],
      ...['Yes', 'At noon.'],
    ]);
});

test('a step that waits in a task hears what is said beside it', async ({ application, service }) => {
  const page = await (await application.firstWindow()).page();
  const speaker = await speakTo(page);
  const write = (content: string) =>
    planned('create_workspace_file', { path: 'list.txt', content }, 'state_change');
  service.reply('planConversationTurn', write('Milk'), write('Oat milk'));
  service.reply(
    'interpretVoiceApproval',
    ...['other', 'approve'].map((decision) => ({ result: { decision, confidence: 0.96 } })),
  );
  service.reply('voice.transcription', { result: 'Yes, but oat milk' }, { result: 'Yes' });
  await say(page, 'Write a list', 'start-command');
  await page.getByRole('heading', { name: 'Create list.txt' }).waitFor();
  await page.locator('#followup-voice-mode').click();
  await speaker.utter();
  const question = expect.stringContaining('approve creating list.txt');
  await expect.poll(() => said(page)).toEqual(['Write a list', question, 'Yes, but oat milk', question]);
  await expect.poll(speaker.answers).toEqual([expect.stringContaining('Say yes, approve to proceed')]);
  await speaker.utter();
  await expect.poll(speaker.answers).toEqual([expect.anything(), expect.stringContaining('Created')]);
  await page.getByText('Listening for your next question').first().waitFor();
});

test('what is said beside a task is its next message, and a microphone that is open shows everywhere', async ({
  application,
  service,
}) => {
  const page = await (await application.firstWindow()).page();
  const speaker = await speakTo(page);
  service.reply(
    'planConversationTurn',
    ({ facts }) => answeredPlan(facts, 'Take 2*3*4 drops.'),
    async ({ facts }) => {
      // Whoever reads along meanwhile has pressed on the conversation.
      await page.getByRole('region', { name: 'Conversation' }).getByText('Take 2*3*4 drops.').click();
      return answeredPlan(facts, 'At one.');
    },
  );
  service.reply('voice.transcription', { result: 'And on Sunday?' });
  await say(page, 'How many drops?', 'start-command');
  const first = ['How many drops?', 'Take 2*3*4 drops.'];
  await expect.poll(() => said(page)).toEqual(first);
  await page.locator('#command').fill('Not yet');
  await page.locator('#followup-voice-mode').click();
  await speaker.utter();
  await expect.poll(() => said(page)).toEqual([...first, 'And on Sunday?', 'At one.']);
  await expect.poll(speaker.answers).toEqual(['At one.']);
  await page.getByText('Listening for your next question').first().waitFor();
  // What stands in the field below the panel is seen by nobody.
  await page.keyboard.press('Enter');

  // Who goes elsewhere is no longer talking to the task.
  await openAddress(page, 'orvanta://home');
  await expect.poll(speaker.isHeard).toBe(false);
  await page.getByRole('button', { name: 'Start a voice conversation' }).click();
  await expect.poll(speaker.isHeard).toBe(true);
  await openAddress(page, 'orvanta://preferences/agents');
  await page.locator('#voice-mode-dock-status').getByText('Listening').waitFor();
  expect(service.requestsTo('/ai/operations/planConversationTurn')).toHaveLength(2);
});

test('what was said to a task is kept for it by whoever goes elsewhere before it is written down', async ({
  application,
  service,
}) => {
  const page = await (await application.firstWindow()).page();
  const speaker = await speakTo(page);
  service.reply('planConversationTurn', ({ facts }) => answeredPlan(facts, 'At noon.'));
  await say(page, 'When is lunch?', 'start-command');
  await expect.poll(() => said(page)).toEqual(['When is lunch?', 'At noon.']);
  const field = page.locator('#command');
  const home = page.locator('#start-command');
  const task = page.getByRole('tab', { name: 'When is lunch?' });
  const speakAndLeave = async () => {
    await page.locator('#followup-voice-mode').click();
    await speaker.speakWhile(() => openAddress(page, 'orvanta://home'));
    await expect.poll(speaker.isHeard).toBe(false);
  };

  const written = Promise.withResolvers<{ result: string }>();
  service.reply('voice.transcription', () => written.promise);
  await speakAndLeave();
  // Whatever is done there meanwhile is no answer to that.
  await home.press('Escape');
  written.resolve({ result: 'And on Sunday?' });
  await task.click();
  await expect.poll(() => field.inputValue()).toBe('And on Sunday?');

  service.reply(
    'voice.transcription',
    { status: 400, error: { message: 'Busy.', code: 'AI_BUSY' } },
    { result: 'Or Monday?' },
  );
  await speakAndLeave();
  await task.click();
  await page.getByRole('button', { name: 'Try again' }).click();
  await expect.poll(() => field.inputValue()).toBe('And on Sunday? Or Monday?');
});

test('whoever goes on to a task or types is no longer heard, and loses neither words nor keys', async ({
  application,
  service,
}) => {
  const page = await (await application.firstWindow()).page();
  const speaker = await speakTo(page);
  const home = page.locator('#start-command');
  const ask = page.getByRole('button', { name: 'Start a voice conversation' });
  const answered = Promise.withResolvers<void>();
  service.reply(
    'planConversationTurn',
    ({ facts }) => answeredPlan(facts, 'At noon.'),
    async ({ facts }) => {
      await answered.promise;
      return answeredPlan(facts, 'Sencha.');
    },
  );
  service.reply('voice.transcription', { result: 'Name a tea' }, { result: 'Name a tea' });
  await say(page, 'When is lunch?', 'start-command');
  await expect.poll(() => said(page)).toEqual(['When is lunch?', 'At noon.']);
  await openAddress(page, 'orvanta://home');

  await ask.click();
  await speaker.speakWhile(() => page.getByRole('tab', { name: 'When is lunch?' }).click());
  await expect.poll(speaker.isHeard).toBe(false);
  await page.locator('#voice-mode-panel').waitFor({ state: 'hidden' });
  await openAddress(page, 'orvanta://home');
  await expect.poll(() => home.inputValue()).toBe('Name a tea');

  await ask.click();
  await speaker.untilListened();
  await page.keyboard.type(' with milk');
  await expect.poll(() => home.inputValue()).toBe('Name a tea with milk');
  expect(await speaker.isHeard()).toBe(false);
  await home.fill('');

  // An answer that is on its way is still told, and covers nothing.
  await ask.click();
  await speaker.utter();
  await page.locator('#voice-mode-status').getByText('Working on it').waitFor();
  await page.keyboard.type('Next');
  answered.resolve();
  await expect.poll(speaker.answers).toEqual(['Sencha.']);
  await page.locator('#voice-mode-dock-status').getByText('Result ready').waitFor();
  await page.keyboard.type(' one');
  expect([await home.inputValue(), await speaker.isHeard()]).toEqual(['Next one', false]);
});

test('one window listens at a time, and keeps what it has heard for the person to send', async ({
  application,
  service,
}) => {
  const page = await (await application.firstWindow()).page();
  const speaker = await speakTo(page);
  await page.evaluate(async () => {
    const tab = await window.orvanBrowser?.create?.({ url: 'about:blank' });
    await window.orvanBrowser?.detachPage?.(tab?.id ?? '');
  });
  const other = await (await secondWindow(application)).page();
  await other.locator('main.app:not([inert])').waitFor();
  const otherSpeaker = await speakTo(other);
  service.reply('voice.transcription', { result: 'Name a tea' });
  await page.getByRole('button', { name: 'Start a voice conversation' }).click();
  await speaker.speakWhile(() => other.getByRole('button', { name: 'Start a voice conversation' }).click());
  await expect.poll(() => page.locator('#start-command').inputValue()).toBe('Name a tea');
  expect([await speaker.isHeard(), await otherSpeaker.isHeard()]).toEqual([false, true]);
});

test('what was said to Ask about a page is kept beside that page', async ({ application, service }) => {
  await using site = await startTestSite({ '/': '<!doctype html><title>Tea</title><p>Green tea.' });
  const page = await (await application.firstWindow()).page();
  const speaker = await speakTo(page);
  service.reply('voice.transcription', { result: 'How hot?' });
  service.reply('planConversationTurn', ({ facts }) => answeredPlan(facts, 'At noon.'));
  await say(page, 'When is lunch?', 'start-command');
  await expect.poll(() => said(page)).toEqual(['When is lunch?', 'At noon.']);
  await openAddress(page, 'orvanta://home');
  await visit(page, site.origin, 'Tea');
  await openAsk(page);
  await page.locator('#browser-assistant-voice-mode').click();
  await speaker.speakWhile(() => page.getByRole('tab', { name: 'When is lunch?' }).click());
  await expect.poll(speaker.isHeard).toBe(false);
  // What is said elsewhere would not belong to that conversation.
  await page.locator('#voice-mode-panel').waitFor({ state: 'hidden' });
  await page.getByRole('tab', { name: 'Tea' }).click();
  await expect.poll(() => page.locator('#browser-assistant-command').inputValue()).toBe('How hot?');
});

test('an automation that was asked for by voice can be refused by the next words', async ({
  application,
  service,
}) => {
  const page = await (await application.firstWindow()).page();
  await page.locator('#start-command:focus').waitFor();
  const speaker = await speakTo(page);
  await page.evaluate(async () => {
    await window.OrvanApi.json('/api/config/request', { method: 'POST' });
    const nowhere = { connectionId: 'none', connectionRevision: 'none' };
    const inputs = { ...nowhere, documentId: 'none', revision: 'none' };
    const steps = [{ id: 'post', name: 'Publish', skillId: 'wordpress.post.publish', inputs }];
    await window.OrvanApi.json('/api/workflows', {
      method: 'POST',
      body: { name: 'Post it', command: 'Post it', steps },
    });
  });
  const details = { inline_answer: 'All right.', refuses_pending: true };
  const refusal = conversationPlan({ status: 'ready', action: 'direct_answer', details });
  service.reply('planConversationTurn', { result: { ok: true, data: refusal } });
  service.reply('voice.transcription', { result: 'Post it' }, { result: 'No, leave it' });
  await page.getByRole('button', { name: 'Start a voice conversation' }).click();
  await speaker.utter();
  await expect.poll(speaker.answers).toEqual([expect.stringContaining('Approve 1 external action')]);
  await expect.poll(speaker.isHeard).toBe(true);
  await speaker.utter();
  const runs = () =>
    page.evaluate(async () =>
      (await window.OrvanApi.json('/api/workflow-runs')).runs.map(({ failure }) => failure?.reason),
    );
  await expect.poll(runs).toEqual(['approval_refused']);
});

/** Whoever has asked Ask by voice to order something was asked for a yes. The order arrives when it is let. */
async function orderByVoice(application: TestApplication, service: HostedService) {
  const arrived = Promise.withResolvers<void>();
  const shop = await startTestSite({
    '/': '<title>Shop</title><form method="post" action="/order"><button>Order</button></form>',
    '/order': async (_, response) => {
      await arrived.promise;
      response.end('<title>Thanks</title><h1>Ordered</h1>');
    },
  });
  const moves = [click('commit', 'Order'), complete('It is ordered.', /^Ordered/)];
  scriptAgent(service, { url: shop.origin, effect: 'state_change', task: { sends: true }, moves });
  const page = await (await application.firstWindow()).page();
  const speaker = await speakTo(page);
  const written = Promise.withResolvers<{ result: string }>();
  service.reply('voice.transcription', { result: 'Order it' }, () => written.promise);
  await visit(page, shop.origin, 'Shop');
  await openAsk(page);
  await page.locator('#browser-assistant-voice-mode').click();
  await speaker.utter();
  const question = expect.stringContaining('I need your approval');
  await expect.poll(speaker.answers).toEqual([question]);
  await expect.poll(speaker.isHeard).toBe(true);
  return {
    page,
    speaker,
    question,
    /** The step is approved before these words are written down, and ends after that. */
    async approveWhileSaying(words: string, approve: () => Promise<unknown>) {
      await speaker.utter();
      await approve();
      await expect.poll(() => shop.requests.some(({ url }) => url === '/order')).toBe(true);
      written.resolve({ result: words });
      await page.getByText('Working on it').first().waitFor();
      arrived.resolve();
    },
    [Symbol.asyncDispose]: () => shop[Symbol.asyncDispose](),
  };
}

test('a "yes" that is written down after the press on "Approve" tells what comes of the step', async ({
  application,
  service,
}) => {
  await using order = await orderByVoice(application, service);
  const { page, speaker, question } = order;
  await order.approveWhileSaying('Yes', () => page.getByRole('button', { name: 'Approve' }).click());
  await expect.poll(speaker.answers).toEqual([question, 'It is ordered.']);
});

test('what is said to Ask while its step is done for another window is asked after that', async ({
  application,
  service,
}) => {
  await using order = await orderByVoice(application, service);
  const { page, speaker, question } = order;
  echoAnswers(service);
  await order.approveWhileSaying('Make it two', () =>
    page.evaluate(async () => {
      const { proposals } = await window.OrvanApi.json('/api/proposals?threadId=');
      const body = { approvalToken: proposals[0]?.approvalToken ?? '', remember: false };
      void window.OrvanApi.json('/api/permissions/grant', { method: 'POST', body });
    }),
  );
  await expect.poll(speaker.answers).toEqual([question, 'Well, Make it two']);
});

test('Auto Browse opens pages, asks about them, and stops when told to', async ({ launch, service }) => {
  const pageOf = (title: string) => (_: unknown, response: { end(text: string): unknown }) =>
    void response.end(`<!doctype html><title>${title}</title><p>${title}`);
  await using site = await startTestSite({ '/first': pageOf('First'), '/second': pageOf('Second') });
  const page = await (await launch({}, [`${site.origin}/first`]).firstWindow()).page();
  await page.getByRole('tab', { name: 'First', selected: true }).waitFor();
  const speaker = await speakTo(page);
  service.reply('voice.transcription', { result: 'A command' });
  const asked: string[] = [];
  let commands = 0;
  service.reply('planConversationTurn', ({ facts }) => {
    const { entrySurface, message, openTabs } = facts as {
      entrySurface: string;
      message: string;
      openTabs: { id: string; url: string }[];
    };
    if (entrySurface !== 'auto_browse') {
      asked.push(message);
      return answeredPlan(facts, 'It is the second one.');
    }
    commands += 1;
    const request = { url_or_query: `${site.origin}/second`, page_request: 'Which page is this?' };
    if (commands === 1) return planned('open_url', request);
    if (commands > 2) return planned('stop_auto_browse', {});
    return planned('activate_open_tab', { tab_id: openTabs.find(({ url }) => url.endsWith('/first'))?.id });
  });

  // Whoever leaves a conversation for a website sees beside it that somebody still listens.
  await page.getByRole('tab', { name: 'New tab' }).click();
  await page.getByRole('button', { name: 'Start a voice conversation' }).click();
  await page.locator('#voice-mode-status').getByText('Listening').waitFor();
  await page.getByRole('tab', { name: 'First' }).click();
  await page.getByRole('button', { name: 'Stop listening' }).waitFor();

  await page.getByRole('button', { name: 'Start Auto Browse' }).click();
  await speaker.utter();
  await page.getByRole('tab', { name: 'Second', selected: true }).waitFor();
  await expect.poll(() => asked).toEqual(['Which page is this?']);
  await speaker.utter();
  await page.getByRole('tab', { name: 'First', selected: true }).waitFor();
  await speaker.utter();
  await page.getByRole('button', { name: 'Start Auto Browse' }).waitFor();
  await expect.poll(speaker.isHeard).toBe(false);
});

test('a document of ours in which somebody speaks asks before its tab is closed', async ({
  application,
  service,
}) => {
  const { shell, library } = await openAgents(application);
  await library.getByRole('button', { name: 'Create agent' }).click();
  const builder = await documentWith(application, 'orvanta-document=agent-builder');
  // Without a listener the automation library would answer in the person's place.
  builder.on('dialog', () => {});
  const speaker = await speakTo(builder);
  service.reply('voice.transcription', { result: 'A Spanish tutor' });
  await builder.getByRole('button', { name: 'Dictate into this field' }).click();
  await speaker.speakWhile(async () => {
    await shell.getByRole('button', { name: 'Close Agent Builder' }).click();
    await application.press('Stay');
  });
  await expect
    .poll(() => builder.getByPlaceholder('Describe your agent…').inputValue())
    .toBe('A Spanish tutor');
});
