/*
 * Takes music, Codex and Jira tasks through the whole application, with local counterparts for the
 * services outside. These are set up before the launch, because the application learns of them
 * from its environment. Within a task, plan queues the model's decision, say sends the message
 * that uses it up, and press and says follow the conversation from there. The second test also
 * interrupts a task for a missing sign-in or connection and expects it to carry on afterwards.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { onTestFinished } from 'vitest';

import type { JsonRecord } from '#shared/checks.ts';
import type { ActionName } from '#shared/turns/action-names.ts';
import { findBrowser } from '#shell/find-browser.mjs';
import {
  CODEX_THREAD,
  codexEvents,
  installFakeCodex,
} from '../../apps/desktop-agent/src/integrations/testing/fake-codex.ts';
import { serveTestWeb } from '../../apps/desktop-agent/src/integrations/testing/open-test-pages.ts';
import { SAMPLE_PLAYER } from '../../apps/desktop-agent/src/integrations/testing/sample-player.ts';
import { JIRA, serveJira } from '../../apps/desktop-agent/src/integrations/testing/test-jira.ts';
import { openTestInternet } from '../../apps/desktop-agent/src/providers/testing/test-internet.ts';
import { conversationPlan } from '../../services/hosted/ai/conversation-plan.ts';
import type { HostedService } from '../../services/hosted/start-hosted-service.ts';
import { say } from '../fixture/conversation.ts';
import { expect, test } from '../fixture/test.ts';

const PATIENT = { timeout: 60_000 };
const timeout = 300_000;

/**
 * The last match, as earlier turns may have left buttons of the same name further up.
 */
const press = (ui: Page, name: string | RegExp) =>
  ui.getByRole('button', { name, exact: true }).last().click(PATIENT);
/**
 * The first match, since a text that appears twice would otherwise make the wait fail.
 */
const says = (ui: Page, text: string) => ui.locator('#messages').getByText(text).first().waitFor(PATIENT);

/**
 * Has to be called before the message is sent, as the reply must be waiting when the turn is
 * planned.
 */
function plan(service: HostedService, action: ActionName, task: JsonRecord = {}): void {
  const data = conversationPlan({ status: 'ready', action, effect: 'state_change', task });
  service.reply('planConversationTurn', { result: { ok: true, data } });
}

test('a song that the agent starts is paused, skipped, lowered and opened from the sidebar', {
  timeout,
}, async ({ launch, service, userDataFolder }) => {
  const web = await serveTestWeb();
  onTestFinished(web.close);
  web.answer('https://music.youtube.com/', SAMPLE_PLAYER);
  // The application starts this script as its browser. It adds the switches of the test web and
  // silence to the real one and passes on the application's own arguments. With exec the browser
  // takes the script's place, so the process that was started is the browser itself.
  const engine = join(userDataFolder, 'engine-on-the-test-web');
  const switches = Object.entries(web.switches).map(([name, value]) => `--${name}=${value}`);
  await writeFile(engine, `#!/bin/sh\nexec '${findBrowser()}' --mute-audio ${switches.join(' ')} "$@"`, {
    mode: 0o755,
  });
  const application = launch({ ORVAN_BROWSER: engine });
  const ui = await (await application.firstWindow()).page();
  // Matches only with this label and while enabled, so finding it tells the state of the playback.
  const toggle = (name: string) => ui.locator(`#sidebar-media-toggle[aria-label="${name}"]:enabled`);

  plan(service, 'play_music', { music_query: 'blue train' });
  // Which of the results to play is asked of the service as well, after the plan.
  service.reply('selectMediaResult', { result: { index: 1, reason: 'That one.' } });
  await say(ui, 'Play Blue Train', 'start-command');
  await toggle('Pause music').waitFor(PATIENT);
  await says(ui, 'blue train');
  const pages = (await application.browser()).contexts().flatMap((context) => context.pages());
  const player = pages.find((page) => page.url().startsWith('https://music.youtube.com/search'))!;
  // Read from the video itself, so that the sidebar's claim is checked against what really plays.
  const media = () =>
    player.locator('video').evaluate(({ paused, volume }: HTMLVideoElement) => ({ paused, volume }));
  expect(await player.textContent('.title')).toBe('Blue Train');

  expect(await ui.isDisabled('#sidebar-media-previous')).toBe(true);
  await press(ui, 'Next track');
  await expect.poll(() => player.textContent('.title'), PATIENT).toBe('Morning');

  // Two holders lower the volume and only one lets go, so it stays at 0.2. Once 'two' has let go
  // as well it is back at 1, as the next reading shows.
  await ui.evaluate(async () => {
    for (const token of ['one', 'two']) await window.orvanBrowser?.duckMediaPlayback?.(token);
    await window.orvanBrowser?.restoreMediaPlayback?.('one');
  });
  expect(await media()).toEqual({ paused: false, volume: 0.2 });
  await ui.evaluate(() => window.orvanBrowser?.restoreMediaPlayback?.('two'));
  await toggle('Pause music').click(PATIENT);
  await toggle('Resume music').waitFor(PATIENT);
  expect(await media()).toEqual({ paused: true, volume: 1 });

  plan(service, 'resume_music');
  await ui.focus('#command');
  await say(ui, 'Go on');
  await toggle('Pause music').waitFor(PATIENT);
  await says(ui, 'Resumed YouTube Music.');
  // The request has to tell the model that something is paused, or it couldn't know what 'Go on'
  // refers to.
  expect(JSON.stringify(service.requestsTo('/ai/operations/planConversationTurn').at(-1))).toContain(
    '"playback":"paused"',
  );

  await ui.click('#sidebar-media-open');
  await ui.getByRole('tab', { name: /Sample player/, selected: true }).waitFor(PATIENT);
  // Whether this page loads is of no matter, so a failure is ignored. Leaving the player is enough
  // for its controls to go from the sidebar.
  await player.goto('https://example.com/').catch(() => {});
  await ui.locator('#sidebar-media-next').waitFor({ state: 'hidden', ...PATIENT });
});

test('Codex and Jira are set up inside the tasks that need them', { timeout }, async ({
  launch,
  service,
}) => {
  const internet = await openTestInternet();
  serveJira(internet);
  const codex = await installFakeCodex();
  // Signed out at first, which brings up the sign-in inside the task. The events given here still
  // apply after the later change to signed in, as 'Mended.' shows.
  await codex.plan({
    signedIn: false,
    events: codexEvents({ status: 'completed', message: 'Mended.', verification: ['Ran it'] }),
  });
  const application = launch({ ...internet.env, ...codex.env });
  const ui = await (await application.firstWindow()).page();

  plan(service, 'run_codex_task', { description: 'Mend the build', cwd: codex.repository });
  await say(ui, 'Have Codex mend the build', 'start-command');
  await press(ui, 'Connect Codex');
  await says(ui, 'Sign-in required');
  await codex.plan({ signedIn: true });
  await press(ui, 'Sign in to Codex');
  await press(ui, 'Continue task');
  // The button may begin with either word. With a pattern for the name, exact has no effect.
  await press(ui, /^(Approve|Allow)/);
  await says(ui, 'Mended.');
  await ui.getByText('Continue in terminal').click(PATIENT);
  await says(ui, `codex resume ${CODEX_THREAD}`);
  const { taskId } = await ui.evaluate(async () => ({
    taskId: (await window.OrvanApi.json('/api/task-history')).tasks[0]?.id ?? '',
  }));
  // Asks whether this thread is stored as the session of this task. It is polled, as the answer on
  // the screen doesn't prove that the saving is over.
  const isSaved = () =>
    ui.evaluate((body) => window.OrvanApi.json('/api/codex/session', { method: 'POST', body }), {
      taskId,
      threadId: CODEX_THREAD,
    });
  await expect.poll(isSaved, PATIENT).toMatchObject({ isSaved: true });

  const report = {
    ok: true,
    completed: [{ key: 'WEB-7', summary: 'Login fails' }],
    inProgress: [],
    blockers: [],
    message: 'WEB-7 is done.',
  };
  service.reply('summarizeJiraSprint', { result: report });
  // Stored through the API and started directly, so no plan has to be queued for it. Its one step
  // needs Jira, which brings up the form.
  await ui.evaluate(async () => {
    const body = {
      name: 'Sprint',
      command: 'Sprint',
      steps: [{ id: 'read', name: 'Read', skillId: 'jira.sprint.yesterday', inputs: {} }],
    };
    const { workflow } = await window.OrvanApi.json('/api/workflows', { method: 'POST', body });
    await window.orvanBrowser?.internalAction?.({ type: 'run-workflow', workflowId: workflow.id });
  });
  const form = ui.getByRole('form', { name: 'Connect Jira' });
  await form.waitFor(PATIENT);
  await says(ui, 'I’ll need a Jira connection');
  // The full records of all tasks as one text, to be searched for the waiting connection.
  const saved = () =>
    ui.evaluate(async () => {
      const { tasks } = await window.OrvanApi.json('/api/task-history');
      return JSON.stringify(
        await Promise.all(tasks.map(({ id }) => window.OrvanApi.json(`/api/task-history/${id}`))),
      );
    });
  // The reload below must not come before the request for Jira is stored, or there may be nothing
  // to bring the form back from.
  await expect.poll(saved, PATIENT).toMatch(/integration":"jira"/i);
  await form.getByLabel('Jira site URL').fill(JIRA.siteUrl);
  await ui.reload();
  await form.getByLabel('Atlassian email').fill(JIRA.email, PATIENT);
  // The site's address was typed before the reload and has to survive it.
  await expect.poll(() => form.getByLabel('Jira site URL').inputValue()).toBe(JIRA.siteUrl);
  // Too short to be accepted. The form must stay open and take the right token afterwards.
  await form.getByLabel('API token').fill('short');
  await press(ui, 'Connect & continue');
  await form.getByText('A valid Atlassian API token is required.').waitFor(PATIENT);
  await form.getByLabel('API token').fill(JIRA.apiToken);
  await press(ui, 'Connect & continue');
  // The summary comes from the report queued above, so the workflow went on by itself once Jira
  // was connected.
  await says(ui, 'WEB-7');
  await form.waitFor({ state: 'detached', ...PATIENT });
});
