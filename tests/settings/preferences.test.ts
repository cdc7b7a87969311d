import { existsSync } from 'node:fs';
import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { vi } from 'vitest';
import { membersOf } from '#shared/checks.ts';
import { conversationPlan } from '../../services/hosted/ai/conversation-plan.ts';
import type { TestApplication } from '../fixture/application.ts';
import { say } from '../fixture/conversation.ts';
import { expect, test } from '../fixture/test.ts';

/** The window's own page, and the Preferences document that it was led to. */
async function openPreferences(application: TestApplication): Promise<{ shell: Page; page: Page }> {
  const shell = await (await application.firstWindow()).page();
  await shell.locator('main.app:not([inert])').waitFor();
  const address = shell.getByRole('combobox', { name: 'Address' });
  await address.fill('orvanta://preferences');
  await address.press('Enter');
  const browser = await application.browser();
  const page = await vi.waitUntil(() =>
    browser
      .contexts()
      .flatMap((context) => context.pages())
      .find((one) => one.url().includes('orvanta-document=preferences')),
  );
  await page.getByRole('heading', { name: 'App preferences' }).waitFor();
  return { shell, page };
}

const press = (page: Page, name: string | RegExp) => page.getByRole('button', { name }).click();

test('choices reach the window and outlast a restart, and deleting local data takes them along', async ({
  launch,
  service,
  userDataFolder,
}) => {
  const first = launch();
  const { shell, page } = await openPreferences(first);
  await page.getByRole('switch', { name: 'Beta Features' }).uncheck({ force: true });
  await page.getByRole('combobox', { name: 'Approval duration' }).selectOption('30 days');
  await page.getByText('Saved', { exact: true }).waitFor();
  await page.getByRole('switch', { name: 'Browsing time tracking' }).uncheck({ force: true });
  // This build has nowhere to send them.
  expect(await page.getByText('Crash diagnostics').count()).toBe(0);
  await press(page, /^Appearance/);
  await press(page, 'Dark');
  await press(page, 'Right');
  await shell.locator('html[data-theme=dark][data-ask-position=right]').waitFor();
  await first.quit();

  const second = launch();
  const again = await openPreferences(second);
  await again.shell.locator('html[data-theme=dark][data-ask-position=right]').waitFor();
  const isOn = (name: string) => again.page.getByRole('switch', { name, disabled: false }).isChecked();
  expect([
    await isOn('Beta Features'),
    await again.page.getByRole('combobox', { name: 'Approval duration', disabled: false }).inputValue(),
    await isOn('Browsing time tracking'),
  ]).toEqual([false, '30', false]);

  await again.page.evaluate(() =>
    window.OrvanApi.json('/api/account/request-email-verification', {
      method: 'POST',
      body: { email: 'me@example.test' },
    }),
  );
  // What a local service has kept from an earlier start.
  const mails = join(userDataFolder, 'hosted-service', 'mail');
  await mkdir(mails, { recursive: true });
  await press(again.page, 'Delete local data');
  await press(again.page, 'Delete and restart');
  expect(await second.ended()).toBe(0);
  expect([join(userDataFolder, 'runtime'), mails].filter(existsSync)).toEqual([]);
  expect(service.requests).toContainEqual(
    expect.objectContaining({ method: 'DELETE', path: '/auth/v1/account' }),
  );
});

test('an address is verified, a lost account comes back by its code, and feedback goes out with its file', async ({
  application,
  service,
}) => {
  const { shell, page } = await openPreferences(application);
  const lastMail = (pattern: RegExp) => pattern.exec(service.mails.at(-1)?.text ?? '')?.[1] ?? '';

  await press(page, /^Account/);
  await press(page, 'Verify by email');
  await page.getByLabel('Email address').fill('me@example.test');
  await press(page, 'Send verification link');
  await press(page, 'Got it');
  await fetch(lastMail(/Open (\S+)/));
  await page.getByText('Verified by email').waitFor();

  service.revokeDevices();
  await shell.getByRole('tab', { name: 'New tab' }).click();
  await shell.locator('#start-command').fill('Why is the sky blue?');
  await shell.locator('#start-command').press('Enter');
  await press(shell, 'Restore account access');
  await shell.getByLabel('Verified account email').fill('me@example.test');
  await press(shell, 'Send recovery code');
  await shell.getByLabel('Recovery code').waitFor();
  await shell.getByLabel('Recovery code').fill(` ${lastMail(/code is (\S+)\./)} `);
  await shell.getByRole('button', { name: 'Restore access', exact: true }).click();
  await shell.getByRole('dialog').getByRole('button', { name: 'Done' }).click();
  await shell.getByRole('button', { name: 'Restore account access' }).waitFor({ state: 'detached' });

  await shell.getByRole('tab', { name: 'Account access' }).click();
  await press(page, /^Help & support/);
  await press(page, 'Send feedback');
  await page.getByLabel('Your message').fill('The sky is green.');
  await page.getByText('Up to 6 files').waitFor();
  const buffer = Buffer.alloc(3 * 1024 * 1024, 'log');
  await page.locator('dialog input[type=file]').evaluate((input: HTMLInputElement, size) => {
    const chosen = new DataTransfer();
    chosen.items.add(new File(['log'.repeat(size / 3)], 'run.log'));
    input.files = chosen.files;
    input.dispatchEvent(new Event('change'));
  }, buffer.length);
  await page.getByText('1 file attached.').waitFor();
  await press(page, 'Send message');
  // The service of this machine passes nothing on, and the page says so.
  await page.getByText('nobody has received your message').waitFor();
  const sent = service.requests.findLast(({ path }) => path === '/support/v1/feedback');
  expect(sent?.body).toMatchObject({
    description: 'The sky is green.',
    attachments: [{ filename: 'run.log', contentType: 'text/plain', content: buffer.toString('base64') }],
  });
});

test('the diagnostics tell of a turn, and of none of its secrets', async ({
  launch,
  service,
  userDataFolder,
}) => {
  const secrets = ['sk-proj-4f9Qz81LmX07aBcDeFgH23456789', 'hunter2-Tr0ub4dor', 'model-key-77120'] as const;
  const data = conversationPlan({ status: 'ready', action: 'direct_answer', task: {}, effect: 'read' });
  service.reply('planConversationTurn', { result: { ok: true, data } });
  service.reply('answerWithOpenAI', {
    result: { ok: true, source: 'model', data: { answer: 'It has expired.' } },
  });
  const application = launch({ HOME: userDataFolder, XDG_CONFIG_HOME: '', ORVAN_MODEL_KEY: secrets[2] });
  const shell = await (await application.firstWindow()).page();
  await say(
    shell,
    `Why is Authorization: Bearer ${secrets[0]} refused with password=${secrets[1]}`,
    'start-command',
  );
  await shell.locator('#messages').getByText('It has expired.').waitFor();

  const exporting = shell.evaluate(() => window.orvanBrowser?.exportDiagnostics?.());
  await application.press('Save');
  const exported = await readFile(String(membersOf(await exporting).filePath), 'utf8');
  const tokens = service.requests.flatMap(({ headers }) => headers.authorization?.split(' ').at(-1) ?? []);
  expect(tokens).not.toEqual([]);
  expect(JSON.parse(exported).logs.aiExchangeLog).not.toEqual([]);
  expect([...secrets, ...tokens].filter((secret) => exported.includes(secret))).toEqual([]);
});
