import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { vi } from 'vitest';

import { listOf, membersOf, textOf } from '#shared/checks.ts';
import { startTestSite } from '#shell/testing/test-site.ts';
import { answeredPlan } from '../../services/hosted/ai/conversation-plan.ts';
import type { HostedService } from '../../services/hosted/start-hosted-service.ts';
import { ask, echoAnswers, openAsk, visit } from '../ask/ask-fixture.ts';
import { complete, scriptAgent } from '../browser/scripted-agent.ts';
import type { TestApplication } from '../fixture/application.ts';
import { say } from '../fixture/conversation.ts';
import { expect, test } from '../fixture/test.ts';
import { askRuntime } from '../home/home-fixture.ts';
import { serveTodomvc, todomvc } from '../peers/todomvc.ts';
import { serveWordpress, wordpress } from '../peers/wordpress.ts';

const card = (window: Page) => window.locator('.browser-assistant-recording');
const lastAnswer = (window: Page) => () =>
  window.locator('#messages article').last().getAttribute('data-message-text');

/** An AI that allows every step before one that posts a form, and accepts a page that shows these words. */
function scriptJudges(service: HostedService, proof: string): string[] {
  const asked: string[] = [];
  service.reply('analyzeRecordedWorkflowWithAI', ({ operation, facts }) => {
    asked.push(operation);
    const controls = listOf(membersOf(facts).steps).map((step) => membersOf(membersOf(step).control));
    const sending = controls.findIndex(({ submit, formMethod }) => submit && formMethod === 'post');
    const data = { safe_step_count: sending < 0 ? controls.length : sending, recording_complete: true };
    return { result: { ok: true, data } };
  });
  service.reply('verifyTaskEvidenceWithAI', ({ operation, facts }) => {
    asked.push(operation);
    const accepted = textOf(membersOf(facts).answer).includes(proof);
    const checks = [
      { satisfied: accepted, requirement: proof, evidence_basis: proof, answer_support: proof },
    ];
    return { result: { ok: true, acceptance: { accepted }, data: { checks, reason: 'The page shows it.' } } };
  });
  return asked;
}

async function tabAt(application: TestApplication, url: string): Promise<Page> {
  const [context] = (await application.browser()).contexts();
  const tab = await vi.waitUntil(() => context?.pages().findLast((one) => one.url().startsWith(url)), {
    timeout: 60_000,
  });
  await tab.waitForLoadState();
  return tab;
}

async function stopAndSave(window: Page, name: string, whileItIsJudged?: () => Promise<void>): Promise<void> {
  await card(window).getByRole('button', { name: 'Stop' }).click();
  await window.getByLabel('Automation name').fill(name);
  await window.keyboard.press('Enter');
  await whileItIsJudged?.();
  await window.getByRole('button', { name: 'Keep local' }).click();
}

const runAutomation = (shell: Page, wanted: string) =>
  shell.evaluate(async (name) => {
    const { groups } = await window.OrvanApi.json('/api/workflows');
    const found = groups.flatMap(({ workflows }) => workflows).find((one) => one.name === name);
    await window.orvanBrowser?.internalAction?.({ type: 'run-workflow', workflowId: found?.id ?? '' });
  }, wanted);

const titleOnScreen = (shell: Page) =>
  shell.evaluate(async () => {
    const { pages = [] } = (await window.orvanBrowser?.listPages?.()) ?? {};
    return pages.find(({ active }) => active)?.title;
  });

test.skipIf(!todomvc)(
  'what was shown in a to-do list replays after a restart without the AI, on a changed page',
  async ({ launch, service }) => {
    let isRedesigned = false;
    const redesign = (file: string) =>
      file
        .replaceAll('new-todo', 'entry')
        .replaceAll('clear-completed', 'sweep')
        // It keeps an entry that was only typed when it is closed in order, and not when it isn't.
        .replace('<body>', '<body><script>localStorage.clear()</script><div><main>');
    await using site = await serveTodomvc((file) => (isRedesigned ? redesign(file) : file));
    const url = site.url('vanillajs');
    const asked = scriptJudges(service, 'Bread');

    const first = launch();
    const window = await (await first.firstWindow()).page();
    await say(window, url, 'start-command');
    const list = await tabAt(first, url);
    await window.getByRole('button', { name: 'More browser actions' }).click();
    await window.getByText('Start recording workflow').click();
    await card(window).getByText('Recording in progress').waitFor();
    await list.click('#new-todo');
    await list.keyboard.type('Oat milk\n');
    await list.click('.toggle');
    await list.click('#clear-completed');
    await list.click('#new-todo');
    await list.keyboard.type('Bread');
    await stopAndSave(window, 'Tidy my list');
    await window.getByText('Saved “Tidy my list” to Automations.').first().waitFor();
    await first.quit();

    isRedesigned = true;
    asked.length = 0;
    const second = launch();
    const again = await (await second.firstWindow()).page();
    await again.getByRole('tab').first().click();
    await say(again, 'tidy my list', 'start-command');
    await expect.poll(lastAnswer(again)).toMatch(/^Replayed “Tidy my list”\./);
    // The list takes an entry as soon as its field is left, and the keyboard is the task's again after the replay.
    const hasBread = async (page: Page) =>
      (await page.inputValue('#entry')) === 'Bread' ||
      (await page.getByText('Bread', { exact: true }).isVisible());
    const filledIn = await tabAt(second, url);
    expect(await hasBread(filledIn)).toBe(true);
    expect(asked).toEqual([]);

    // The next run works on the page that it shows, and leaves that of the other conversation alone.
    await runAutomation(again, 'Tidy my list');
    const ranIn = (others: Page[]) =>
      vi.waitUntil(async () => {
        const page = await tabAt(second, url);
        return !others.includes(page) && (await hasBread(page)) && page;
      }, 60_000);
    const ran = await ranIn([filledIn]);
    await ran.evaluate(() => (document.title = 'Ran here'));
    await expect.poll(() => titleOnScreen(again)).toBe('Ran here');

    // Asked for beside another site, it shows the very page that it has filled in.
    await visit(again, url.replace('127.0.0.1', 'localhost'), 'VanillaJS • TodoMVC');
    await openAsk(again);
    await ask(again, 'tidy my list');
    const filledForAsk = await ranIn([filledIn, ran]);
    await filledForAsk.evaluate(() => (document.title = 'Asked for'));
    await expect.poll(() => titleOnScreen(again), { timeout: 60_000 }).toBe('Asked for');
  },
);

test('what comes of a recording stands in a conversation of its own, also while another task works', async ({
  application,
  service,
}) => {
  await using site = await startTestSite({
    '/': '<!doctype html><title>Shopping</title><label><input type="checkbox"> Milk</label>',
  });
  scriptJudges(service, 'Milk');
  const judged = Promise.withResolvers<void>();
  service.reply('analyzeRecordedWorkflowWithAI', async () => {
    await judged.promise;
    return { result: { ok: true, data: { safe_step_count: 2, recording_complete: true } } };
  });
  const { finish } = echoAnswers(service);
  const window = await (await application.firstWindow()).page();
  await say(window, 'think slowly', 'start-command');
  await window.getByText('Well,').first().waitFor();

  await visit(window, site.origin, 'Shopping');
  const list = await tabAt(application, site.origin);
  await window.getByRole('button', { name: 'More browser actions' }).click();
  await window.getByText('Start recording workflow').click();
  await card(window).getByText('Recording in progress').waitFor();
  await list.click('input');
  await stopAndSave(window, 'Take milk', async () => {
    // Not the page, whose form a further Enter would send.
    await window.locator('.browser-assistant-recording:focus-visible').waitFor();
    judged.resolve();
  });
  await expect.poll(lastAnswer(window)).toContain('Saved “Take milk” to Automations.');
  finish();
});

test('an automation whose site was down is tried again in the page beside it, and the person goes on writing', async ({
  application,
  service,
}) => {
  let isDown = true;
  await using site = await startTestSite({
    '/order': (_request, response) =>
      isDown
        ? response.destroy()
        : response.end('<!doctype html><title>Order</title><input aria-label="Name">'),
  });
  const url = `${site.origin}/order`;
  scriptJudges(service, 'Ada');
  service.reply('planConversationTurn', ({ facts }) => answeredPlan(facts, 'Hello.'));
  const window = await (await application.firstWindow()).page();
  // The first message connects the AI, which every recording needs.
  await askRuntime(window, 'POST', '/api/agent-turn', { threadId: 'thread-0001', message: 'Hello' });
  const steps = [{ action: 'fill', selector: 'input', label: 'Name', value: 'Ada' }];
  const recording = { startUrl: url, endUrl: url, steps };
  await askRuntime(window, 'POST', '/api/workflows', { name: 'Order', command: 'order it', recording });
  await say(window, 'order it', 'start-command');
  const retry = window.getByRole('button', { name: 'Retry' });
  await retry.waitFor({ timeout: 60_000 });
  isDown = false;
  await retry.click();
  await expect.poll(lastAnswer(window), { timeout: 60_000 }).toMatch(/^Verified “Order”/);

  const [context] = (await application.browser()).contexts();
  const tabs = context?.pages().filter((page) => page.url() === url) ?? [];
  expect(await Promise.all(tabs.map((tab) => tab.inputValue('input')))).toEqual(['Ada']);
  await window.locator('#command:focus').waitFor();
  await retry.waitFor({ state: 'detached' });
});

test.skipIf(!wordpress)(
  'in WordPress a replay stops before the step that sends, and a typed password stands in no file',
  async ({ application, service, userDataFolder }) => {
    await using site = await serveWordpress();
    const secret = 'Correct-Horse-7-Battery';
    scriptJudges(service, 'This is never shown');
    scriptAgent(service, {
      url: `${site.origin}/readme.html`,
      effect: 'read',
      moves: [complete('It is open.', /WordPress/)],
    });
    const window = await (await application.firstWindow()).page();
    await say(window, 'Show me my blog', 'start-command');
    await expect.poll(lastAnswer(window)).toBe('It is open.');
    const blog = await tabAt(application, site.origin);
    await blog.goto(`${site.origin}/wp-login.php?redirect_to=/wp-admin/users.php`);
    // Once the agent has let go of the page, it has the keyboard only when a person gives it that.
    await blog.click('#user_login');
    await blog.locator('#user_login:focus').fill(site.admin.name);
    await blog.fill('#user_pass', site.admin.password);
    await blog.click('#wp-submit');
    await blog.locator('.page-title-action').waitFor();

    await window.click('#task-chat-teach');
    await card(window).getByText('Recording in progress').waitFor();
    await blog.click('.page-title-action');
    // The page takes the focus there once its strength meter has loaded, even in the middle of typing.
    await blog.locator('#pass1:focus').waitFor();
    await blog.locator('#user_login').pressSequentially('grace');
    await blog.locator('#email').pressSequentially('grace@example.test');
    await blog.locator('#pass1').clear();
    await blog.locator('#pass1').pressSequentially(secret);
    await blog.click('#createusersub');
    await blog.getByText('New user created.').waitFor();
    await site.php(
      'require "wp-admin/includes/user.php"; wp_delete_user(get_user_by("login", "grace")->ID);',
    );
    expect(await site.php('echo count(get_users());')).toBe('1');
    await stopAndSave(window, 'Add Grace');

    await card(window).getByText('Replay paused before “Add New User”').waitFor({ timeout: 90_000 });
    expect(await blog.inputValue('#email')).toBe('grace@example.test');
    expect(await site.php('echo count(get_users());')).toBe('1');

    await application.quit();
    const files = (await readdir(userDataFolder, { recursive: true, withFileTypes: true })).filter((one) =>
      one.isFile(),
    );
    const holding = async (text: string) => {
      const contents = await Promise.all(
        files.map(({ parentPath, name }) => readFile(join(parentPath, name))),
      );
      return files.filter((_, place) => contents[place]?.includes(text)).map(({ name }) => name);
    };
    expect(await holding('grace@example.test')).toContain('user-workflows.json');
    expect(await holding(secret)).toEqual([]);
    expect(JSON.stringify(service.requests) + application.output).not.toContain(secret);
  },
);
