import type { Page } from 'playwright-core';
import { vi } from 'vitest';

import { membersOf } from '#shared/checks.ts';
import { accessibilityFindings } from '../../apps/desktop-agent/renderer/testing/accessibility.ts';
import type { HostedService } from '../../services/hosted/start-hosted-service.ts';
import type { TestApplication } from '../fixture/application.ts';
import { expect, test } from '../fixture/test.ts';

const RESEARCH = 'orvan.research.public-entities';
const RESEARCH_PATH = '/ai/operations/researchPublicEntitiesWithAI';

const press = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true }).click();
const says = (shell: Page, text: string) => shell.locator('#messages').getByText(text).first().waitFor();

/** Leads the window to the Automations page, and gives that. */
async function openAutomations(application: TestApplication, shell: Page): Promise<Page> {
  await shell.locator('main.app:not([inert])').waitFor();
  await shell.evaluate(() =>
    window.orvanBrowser?.internalAction?.({
      type: 'navigate-internal',
      url: 'orvanta://preferences/automations',
    }),
  );
  const browser = await application.browser();
  const isPreferences = (one: Page) => one.url().includes('orvanta-document=preferences');
  const pages = () => browser.contexts().flatMap((context) => context.pages());
  const page = await vi.waitUntil(() => pages().find(isPreferences), 60_000);
  await page.getByRole('heading', { name: 'Templates' }).waitFor();
  return page;
}

/** Research that finds what it is asked for. */
function scriptResearch(service: HostedService): unknown[] {
  const asked: unknown[] = [];
  service.reply('researchPublicEntitiesWithAI', ({ facts }) => {
    const { target } = membersOf(facts);
    asked.push(facts);
    return { result: { ok: true, data: { results: [{ name: 'Acme', summary: `Found ${target}.` }] } } };
  });
  return asked;
}

test('an automation is built, run with inputs, stopped, rewritten, tested and removed', async ({
  application,
  service,
}) => {
  const asked = scriptResearch(service);
  const shell = await (await application.firstWindow()).page();
  const page = await openAutomations(application, shell);
  await press(page, 'Build step by step');
  await page.getByLabel('Automation name').fill('Company facts');
  await page.getByLabel('Action for step 1').selectOption(RESEARCH);
  await page.getByLabel('People or companies').selectOption('Leave unset');
  await page.getByLabel('Criteria').selectOption('Leave unset');
  expect(await accessibilityFindings(page, 'dialog[open]')).toEqual([]);
  await press(page, 'Save automation');
  const row = () => page.getByRole('listitem').filter({ hasText: 'Company facts' });
  await row().waitFor();
  expect(await accessibilityFindings(page, '#workflows-root')).toEqual([]);

  // The list follows what is saved and deleted elsewhere.
  const second = page.getByRole('listitem').filter({ hasText: 'Read the rota' });
  const id = await shell.evaluate(async (skillId) => {
    const body = { name: 'Read the rota', steps: [{ skillId, inputs: { target: 'its rota' } }] };
    return (await window.OrvanApi.json('/api/workflows', { method: 'POST', body })).workflow.id;
  }, RESEARCH);
  await second.waitFor();
  await shell.evaluate(
    (id) => window.OrvanApi.json('/api/workflows/delete', { method: 'POST', body: { id } }),
    id,
  );
  await second.waitFor({ state: 'detached' });

  // The question outlasts a reload of the window.
  await row().getByRole('button', { name: 'Run', exact: true }).click();
  await shell.getByLabel('What to find out').waitFor();
  await shell.reload();
  await shell.getByLabel('What to find out').fill('its age');
  await shell.getByLabel('Most results').fill('2');
  await press(shell, 'Continue');
  await says(shell, 'Found its age.');
  expect(asked).toEqual([{ target: 'its age', maxResults: 2 }]);

  await shell.getByRole('tab', { name: /Automations/ }).click();
  await row().getByRole('button', { name: /^Run/ }).click();
  await shell.getByLabel('What to find out').fill('something slow');
  service.interfere(RESEARCH_PATH, { after: new Promise(() => undefined) });
  await press(shell, 'Continue');
  await vi.waitUntil(() => service.requestsTo(RESEARCH_PATH).length === 2, 60_000);
  await shell.locator('#followup-send').click();
  await says(shell, 'Response stopped at your request.');
  const statuses = () =>
    shell.evaluate(async () =>
      (await window.OrvanApi.json('/api/workflow-runs')).runs.map(({ status }) => status),
    );
  await expect.poll(async () => (await statuses()).sort()).toEqual(['completed', 'failed']);

  const steps = [
    { id: 'find', skillId: RESEARCH, name: 'Find the founders', inputs: { target: 'its founders' } },
  ];
  const workflow = { name: 'Company facts', risk: 'read_only', steps };
  const data = { status: 'ready', message: 'One step.', compilationVersion: 1, workflow };
  service.reply('authorWorkflowWithAI', () => ({ result: { ok: true, ...data, data } }));
  await shell.getByRole('tab', { name: /Automations/ }).click();
  await press(page, 'Open details for Company facts');
  await page.getByText('Edit instructions').click();
  await page.getByRole('textbox', { name: 'Instructions' }).fill('Find out who founded Acme');
  await press(page, 'Test changes');
  await page.getByText('The steps are updated. Press Test changes to try them.').waitFor();
  expect(await accessibilityFindings(page, 'dialog[open]')).toEqual([]);
  await press(page, 'Test changes');
  await says(shell, 'Found its founders.');
  await press(shell, 'Save this repeated task as an automation');
  await says(shell, 'Saved “Company facts” with the tested steps and rules.');

  await shell.getByRole('tab', { name: /Automations/ }).click();
  await page.reload();
  await press(page, 'Open details for Company facts');
  await page.getByText('Find the founders', { exact: true }).waitFor();
  await page.keyboard.press('Escape');
  await press(page, 'More actions for Company facts');
  await page.getByRole('menuitem', { name: 'Delete automation' }).click();
  await press(page, 'Delete');
  await page.getByRole('heading', { name: 'Your automations' }).waitFor({ state: 'detached' });
  const library = () =>
    shell.evaluate(async () => JSON.stringify(await window.OrvanApi.json('/api/workflows')));
  await expect.poll(library).not.toContain('Company facts');
});

test('a shared automation runs only once it is agreed to; an approval outlasts a reload and the task', async ({
  launch,
  service,
}) => {
  const application = launch({}, ['orvanta://workflows/market-report']);
  const shell = await (await application.firstWindow()).page();
  const review = shell.getByRole('dialog', { name: 'Run Market report?' });
  await review.getByText('This automation only reads information.').waitFor();
  // A press doesn't count while the question still moves, as it may shortly after a start.
  await vi.waitUntil(async () => {
    await review
      .getByRole('button', { name: 'Run automation' })
      .click({ timeout: 5_000 })
      .catch(() => {});
    return review.waitFor({ state: 'hidden', timeout: 2_000 }).then(
      () => true,
      () => false,
    );
  });
  await shell.locator('.task-input').waitFor();
  expect(service.requestsTo('/ai/operations/generateMarketIntelligenceReportWithAI')).toEqual([]);

  const workflowId = await shell.evaluate(async () => {
    const nowhere = { connectionId: 'none', connectionRevision: 'none' };
    const inputs = { ...nowhere, documentId: 'none', revision: 'none' };
    const steps = [{ id: 'post', name: 'Publish', skillId: 'wordpress.post.publish', inputs }];
    const body = { name: 'Post it', command: 'Post it', steps };
    const { workflow } = await window.OrvanApi.json('/api/workflows', { method: 'POST', body });
    return workflow.id;
  });
  const run = () =>
    shell.evaluate((id) => {
      void window.orvanBrowser?.internalAction?.({ type: 'run-workflow', workflowId: id });
    }, workflowId);
  await run();
  const approval = shell.getByText('Publish will change external accounts.');
  const attempts = () =>
    shell.evaluate(async () =>
      (await window.OrvanApi.json('/api/workflow-runs')).runs.map(({ stepRuns }) => stepRuns[0]?.attempts),
    );
  // Tasks leads back to the card, and not into another conversation.
  const conversations = () => shell.getByRole('tab', { name: /Post it/ }).count();
  const backFromTasks = async () => {
    const before = await conversations();
    await shell.locator('#sidebar-tasks').click();
    await press(shell, 'Continue');
    await shell.getByRole('button', { name: 'Approve', exact: true }).waitFor();
    expect(await conversations()).toBe(before);
  };
  await approval.waitFor();
  await shell.reload();
  await approval.waitFor();
  await backFromTasks();
  await shell.locator('#command').fill('What else is new?');
  await shell.locator('#command').press('Enter');
  await says(shell, 'No language model is connected');
  await approval.waitFor();
  await shell.reload();
  await approval.waitFor();
  await press(shell, 'Cancel');
  await says(shell, 'You called off “Publish”');
  expect(await attempts()).toEqual([0]);

  // Stop ends it for good, and leaves nothing that would ask once more.
  await run();
  await shell.getByRole('button', { name: 'Approve', exact: true }).waitFor();
  await backFromTasks();
  service.reply('interpretVoiceApproval', { result: { decision: 'approve', confidence: 1 } });
  await shell.locator('#command').fill('Yes');
  await shell.locator('#command').press('Enter');
  await says(shell, 'press “Approve”');
  await shell.getByRole('button', { name: 'Stop generating' }).click();
  await says(shell, 'You called off “Publish”');
  const ends = () =>
    shell.evaluate(async () =>
      (await window.OrvanApi.json('/api/workflow-runs')).runs.map(({ status }) => status),
    );
  await expect.poll(ends).toEqual(['failed', 'failed']);

  // Only whoever runs it again is asked again.
  await run();
  await shell.getByRole('button', { name: 'Approve', exact: true }).waitFor();
  await shell.locator('#command').fill('Yes, post it');
  await shell.locator('#command').press('Enter');
  await says(shell, 'Yes, post it');
  await says(shell, 'press “Approve”');
  await press(shell, 'Approve');
  await expect.poll(attempts).toEqual([1, 0, 0]);
  await shell.reload();
  // What was approved stays in the conversation. As there is no such blog, the post waits to be reviewed again.
  const said = shell.getByRole('region', { name: 'Conversation' });
  const step = said.getByText('Publish a WordPress post', { exact: true });
  const isOpen = () =>
    step.waitFor({ timeout: 2_000 }).then(
      () => true,
      () => false,
    );
  // A conversation that is drawn once more after the reload closes it again.
  await vi.waitUntil(async () => {
    if (await step.isVisible()) return true;
    await said.getByText(/^Approved .* · Publish a WordPress post$/).click();
    return isOpen();
  }, 60_000);

  // Typed in words, it is run by the runtime's turn.
  await shell.evaluate(() =>
    window.orvanBrowser?.internalAction?.({ type: 'start-task', command: 'post it!' }),
  );
  await press(shell, 'Approve');
  await expect.poll(attempts).toEqual([1, 1, 0, 0]);
});

test('a run that a kill of the runtime interrupts goes on from its to-do', async ({
  application,
  service,
}) => {
  const asked = scriptResearch(service);
  const shell = await (await application.firstWindow()).page();
  await shell.locator('main.app:not([inert])').waitFor();
  service.interfere(RESEARCH_PATH, { after: new Promise(() => undefined), times: 2 });
  await shell.evaluate(async (skillId) => {
    await window.OrvanApi.json('/api/config/request', { method: 'POST' });
    const nowhere = { connectionId: 'none', connectionRevision: 'none' };
    const nothing = { documentId: 'none', revision: 'none' };
    const steps = [
      { id: 'age', skillId, inputs: { target: '$inputs.topic' } },
      { id: 'size', skillId, inputs: { target: 'its size' } },
      { id: 'post', skillId: 'wordpress.post.publish', inputs: { ...nowhere, ...nothing } },
    ];
    const inputs = {
      type: 'object',
      properties: { topic: { title: 'Topic' } },
      required: ['topic'],
    } as const;
    const body = { name: 'Report', inputs, steps };
    const { workflow } = await window.OrvanApi.json('/api/workflows', { method: 'POST', body });
    await window.orvanBrowser?.internalAction?.({ type: 'run-workflow', workflowId: workflow.id });
  }, RESEARCH);
  // What is pasted keeps its lines.
  const topic = 'its age\n\n- and its founders';
  await shell.getByLabel('Topic').fill(topic);
  await press(shell, 'Continue');
  await press(shell, 'Approve');
  await vi.waitUntil(() => service.requestsTo(RESEARCH_PATH).length === 2, 60_000);
  await application.killRuntime();
  await says(shell, 'This automation was interrupted.');

  await shell.locator('#sidebar-tasks').click();
  await press(shell, 'Continue');
  // They may have thought better of it since.
  await press(shell, 'Approve');
  // There is no such blog: it waits for the person to connect one, and has tried to post once.
  const read = { status: 'completed', attempts: 2 };
  await expect
    .poll(async () => (await shell.evaluate(() => window.OrvanApi.json('/api/workflow-runs'))).runs)
    .toMatchObject([{ stepRuns: [read, read, { attempts: 1 }] }]);
  await says(shell, 'Reconnect the destination WordPress blog.');
  expect(asked).toContainEqual(expect.objectContaining({ target: topic }));
});
