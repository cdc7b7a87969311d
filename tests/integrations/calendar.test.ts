import { text } from 'node:stream/consumers';
import type { Page } from 'playwright-core';
import { onTestFinished } from 'vitest';
import { localDateKey } from '#shared/integrations/calendar.ts';
import type { ActionName } from '#shared/turns/action-names.ts';
import { startTestSite } from '#shell/testing/test-site.ts';
import { accessibilityFindings } from '../../apps/desktop-agent/renderer/testing/accessibility.ts';
import { EVENT_FORM } from '../../apps/desktop-agent/src/integrations/testing/sample-pages.ts';
import {
  BOB,
  failure,
  GOOGLE_CLIENT,
  serveGoogle,
} from '../../apps/desktop-agent/src/integrations/testing/test-google.ts';
import { openTestInternet } from '../../apps/desktop-agent/src/providers/testing/test-internet.ts';
import { answeredPlan, conversationPlan } from '../../services/hosted/ai/conversation-plan.ts';
import type { startHostedService } from '../../services/hosted/start-hosted-service.ts';
import type { TestApplication } from '../fixture/application.ts';
import { say } from '../fixture/conversation.ts';
import { expect, test } from '../fixture/test.ts';
import { eventually } from '../page-tools/browsing-fixture.ts';
import { withPagesOn } from '../providers/pages-on-the-internet.ts';

const EVENTS = '/calendar/v3/calendars/primary/events';
const MESSAGES = '/gmail/v1/users/me/messages';
const PATIENT = { timeout: 60_000 };
/** Google's own pages are not to be had: the browser is led to a port where nobody listens. */
const NO_WEB = { https_proxy: 'http://127.0.0.1:1', no_proxy: '' };

const at = (day: number, time: string) => ({
  dateTime: new Date(`${localDateKey(Date.now(), day)}T${time}`).toISOString(),
});

test('a task asks for the calendar and goes on by itself, the widget shows the day, an invitation and a mail are sent', async ({
  launch,
  service,
}) => {
  const internet = await openTestInternet();
  const google = await serveGoogle(internet);
  const plan = (action: ActionName, effect: string, task: Record<string, unknown>) =>
    service.reply('planConversationTurn', {
      result: { ok: true, data: conversationPlan({ status: 'ready', action, effect, task }) },
    });
  const application = launch({ ...internet.env, ...GOOGLE_CLIENT, ...NO_WEB });
  const ui = await (await application.firstWindow()).page();

  async function answerGoogle(how?: { cancels: boolean }): Promise<void> {
    await ui.getByRole('dialog').getByRole('button', { name: 'Continue to Google' }).click(PATIENT);
    await answerInTab(application, ui, google, how);
  }

  await ui.locator('#home-next-title', { hasText: 'Connect Google Calendar' }).waitFor(PATIENT);
  plan('get_calendar_meetings', 'read', { scope: 'day', dayOffset: 0 });
  await say(ui, 'What is on today?', 'start-command');
  await press(ui, 'Connect Calendar');
  await answerGoogle();
  await ui
    .locator('#messages')
    .getByText(/^No .*meetings/)
    .waitFor(PATIENT);

  const hangoutLink = 'https://meet.google.com/abc-defg-hij';
  await google.ask(EVENTS, {
    summary: 'Night shift',
    start: at(0, '23:59'),
    end: at(1, '00:29'),
    hangoutLink,
  });
  await google.ask(EVENTS, { summary: 'Breakfast', start: at(1, '08:00'), end: at(1, '09:30') });
  await ui.click('#sidebar-calendar');
  const popover = ui.locator('#sidebar-calendar-popover');
  await popover.getByRole('button', { name: 'Join Night shift' }).waitFor(PATIENT);
  await press(ui, 'Tomorrow');
  await popover.getByText('Breakfast').waitFor(PATIENT);
  await expect
    .poll(() => ui.innerText('#calendar-header-summary'), PATIENT)
    .toBe('2 events tomorrow · ada@example.com');
  expect(await accessibilityFindings(ui)).toEqual([]);
  google.interfere(`GET ${EVENTS}`, () => failure(500, 'Backend Error'));
  await press(ui, 'Refresh Google Calendar');
  await popover.getByText('Saved schedule · couldn’t refresh').waitFor(PATIENT);
  await ui.keyboard.press('Escape');

  const startsAt = `${localDateKey(Date.now())} 23:58`;
  plan('send_calendar_invite', 'state_change', {
    title: 'Review',
    attendees: [BOB],
    startsAt,
    durationMinutes: 1,
  });
  await ui.focus('#command');
  await say(ui, 'Invite Bob');
  await press(ui, 'Choose account & authorize');
  await answerGoogle({ cancels: true });
  const card = ui.locator('#browser-fallback');
  await card.getByText('Connection cancelled').waitFor(PATIENT);
  await press(ui, 'Return to task');
  await press(ui, 'Choose account & authorize');
  await answerGoogle();
  await ui.locator('.action-review').getByRole('button', { name: 'Send' }).click(PATIENT);
  await ui.locator('.calendar-event-sent').waitFor(PATIENT);
  expect(google.posted).toMatchObject([{ summary: 'Review', attendees: [{ email: BOB }] }]);
  await expect.poll(() => ui.textContent('#home-next-title'), PATIENT).toBe('Review');

  plan('send_email', 'sensitive_state_change', { recipient: BOB, subject: 'Review', body: 'See you there.' });
  await ui.focus('#command');
  await say(ui, 'Write to him, too');
  await press(ui, 'Authorize Gmail');
  await answerGoogle();
  const mail = ui.locator('.action-review').filter({ hasText: 'See you there.' });
  expect((await google.ask(MESSAGES)).messages).toEqual([]);
  await mail.getByRole('button', { name: 'Send' }).click(PATIENT);
  await expect.poll(async () => (await google.ask(MESSAGES)).messages, PATIENT).toHaveLength(1);
}, 240_000);

test('a sign-in for an automation outlasts another task that is begun meanwhile', async ({
  launch,
  service,
}) => {
  const internet = await openTestInternet();
  const google = await serveGoogle(internet);
  const application = launch({ ...internet.env, ...GOOGLE_CLIENT, ...NO_WEB });
  const ui = await (await application.firstWindow()).page();
  await ui.locator('#start-command:focus').waitFor(PATIENT);
  await ui.evaluate(
    async (inputs) => {
      await window.OrvanApi.json('/api/config/request', { method: 'POST' });
      const steps = [{ id: 'invite', skillId: 'google.calendar.invite', inputs }];
      const body = { name: 'Invite Bob', command: 'Invite Bob', steps };
      const { workflow } = await window.OrvanApi.json('/api/workflows', { method: 'POST', body });
      await window.orvanBrowser?.internalAction?.({ type: 'run-workflow', workflowId: workflow.id });
    },
    { title: 'Review', attendees: BOB, startsAt: at(3, '10:00').dateTime, durationMinutes: 30 },
  );
  // Home has a button of that name, too.
  await ui.locator('.task-input').getByRole('button', { name: 'Connect Google Calendar' }).click(PATIENT);
  const signIn = ui.getByRole('tab', { name: /accounts\.google/ });
  await signIn.waitFor(PATIENT);

  await ui.getByRole('tab', { name: 'New tab' }).click();
  service.reply('planConversationTurn', ({ facts }) => answeredPlan(facts, 'Good morning.'));
  await say(ui, 'Hello', 'start-command');
  await ui.locator('#messages').getByText('Good morning.').waitFor(PATIENT);
  await ui.getByRole('tab', { name: /Invite Bob/ }).click();
  await ui.getByRole('button', { name: 'Check connection' }).waitFor(PATIENT);
  await signIn.click();
  await answerInTab(application, ui, google);
  await press(ui, 'Approve');
  await expect.poll(() => google.posted, PATIENT).toMatchObject([{ summary: 'Review' }]);
}, 120_000);

test('a changed invitation stands in the form of the earlier one, also after a question, and the person’s own changes there are shown and sent', async ({
  launch,
  service,
  userDataFolder,
}) => {
  const { ui, saved, titles, invite } = await openForms(launch, service, userDataFolder);
  expect(await invite('Lunch', 'start-command')).toEqual(['Lunch']);
  const [title] = await titles();
  const details = title?.page().getByLabel('Description');
  await details?.click();
  await details?.pressSequentially('Bring salad');
  const guests = title?.page().getByLabel('Guests');
  await guests?.click();
  await guests?.pressSequentially('eve@example.com');
  await guests?.press('Enter');

  const clarification = { message: 'What is Dan’s address?', fields: ['attendees'] };
  const asks = { schemaVersion: 1, capability: 'send_calendar_invite', ok: true, status: 'needs_input' };
  service.reply('extractCalendarInviteInputs', { result: { ...asks, clarification } });
  const question = conversationPlan({
    status: 'needs_input',
    action: 'send_calendar_invite',
    effect: 'state_change',
    task: { title: 'Lunch with Dan' },
    details: { relationship: 'continue_pending', missing_fields: ['attendees'] },
  });
  service.reply('planConversationTurn', { result: { ok: true, data: question } });
  await ui.focus('#command');
  await say(ui, 'Ask Dan, too');
  await ui.locator('#messages').getByText(clarification.message).first().waitFor(PATIENT);
  const attendees = [BOB, 'eve@example.com'];
  expect(await invite('Late lunch', 'command', { attendees })).toEqual(['Late lunch']);
  await ui.locator('.action-review', { hasText: `${BOB}, eve@example.com` }).waitFor(PATIENT);
  await details?.press('End');
  await details?.pressSequentially(' for two');
  const approve = ui.getByRole('button', { name: 'Approve', exact: true });
  await approve.click(PATIENT);
  await ui.getByRole('button', { name: 'Retry' }).click(PATIENT);
  await ui.locator('.action-review', { hasText: 'Bring salad for two' }).waitFor(PATIENT);
  await approve.click(PATIENT);
  await expect
    .poll(() => saved, PATIENT)
    .toEqual([
      expect.stringMatching(/^Late lunch\|.*\|Bring salad for two\|bob@example.com\|eve@example.com$/),
    ]);
  await ui.getByText('Calendar invitation sent for “Late lunch”.').first().waitFor(PATIENT);
  expect(await invite('Dinner', 'command')).toEqual(['Dinner']);
  expect(await ui.inputValue('#browser-address')).toContain('eventedit');
}, 240_000);

test('an invitation that the person sends in Calendar’s form is not offered again, and the next one is seen and planned as it stands there', async ({
  launch,
  service,
  userDataFolder,
}) => {
  const { ui, saved, titles, invite } = await openForms(launch, service, userDataFolder);
  await invite('Lunch', 'start-command');
  const [lunch] = await titles();
  // Home needn't ask for a sign-in that was found in the form.
  await expect
    .poll(() => ui.evaluate(async () => (await window.OrvanApi.json('/api/connections/calendar')).connected))
    .toBe(true);
  for (const name of ['Save', 'Send']) await lunch?.page().getByRole('button', { name, exact: true }).click();
  await ui.locator('#messages').getByText('You have pressed this on the page yourself').waitFor(PATIENT);
  await ui.locator('#messages').getByText('Done by you').waitFor();
  for (const name of ['Approve', 'Retry']) expect(await ui.getByRole('button', { name }).count()).toBe(0);
  expect(saved).toHaveLength(1);

  const address = ui.locator('#browser-address');
  await address.fill('https://calendar.google.com/help');
  await address.press('Enter');
  await expect.poll(() => lunch?.page().url(), PATIENT).toContain('help');
  await invite('Dinner', 'command', { relationship: 'new_task' });
  await expect.poll(() => address.inputValue(), PATIENT).toContain('eventedit');
  const [dinner] = await titles();
  await dinner?.page().getByLabel('Description').fill('Bring salad');
  await invite('Late dinner', 'command');
  const told = JSON.stringify(service.requestsTo('/ai/operations/planConversationTurn').at(-1)?.body);
  expect(told).toContain('Bring salad');
}, 240_000);

const press = (ui: Page, name: string) => ui.getByRole('button', { name }).click(PATIENT);

/** Calendar's own form, for who has connected nothing. */
async function openForms(
  launch: (env: Record<string, string>) => TestApplication,
  service: Awaited<ReturnType<typeof startHostedService>>,
  userDataFolder: string,
) {
  const internet = await openTestInternet();
  const saved: string[] = [];
  internet.serve('calendar.google.com', async (request, response) => {
    if (request.method === 'POST') saved.push(await text(request));
    response.setHeader('content-type', 'text/html').end(EVENT_FORM);
  });
  const application = launch(await withPagesOn(internet, userDataFolder));
  const ui = await (await application.firstWindow()).page();
  async function titles() {
    const pages = (await application.browser()).contexts().flatMap((context) => context.pages());
    return pages.filter((page) => page.url().includes('eventedit')).map((page) => page.getByLabel('Title'));
  }
  async function invite(
    title: string,
    field: 'start-command' | 'command',
    { relationship = field === 'command' ? 'continue_pending' : 'new_task', attendees = [BOB] } = {},
  ): Promise<string[]> {
    const task = {
      title,
      attendees,
      startsAt: `${localDateKey(Date.now(), 2)} 12:00`,
      durationMinutes: 60,
    };
    const details = { relationship };
    const plan = {
      status: 'ready',
      action: 'send_calendar_invite',
      effect: 'state_change',
      task,
      details,
    } as const;
    service.reply('planConversationTurn', { result: { ok: true, data: conversationPlan(plan) } });
    await ui.focus(`#${field}`);
    await say(ui, `Invite Bob to ${title}`, field);
    await ui.locator('.action-review', { hasText: `“${title}”` }).waitFor(PATIENT);
    return Promise.all((await titles()).map((one) => one.inputValue()));
  }
  return { ui, saved, titles, invite };
}

/** Plays the user in the tab that opens for Google. */
async function answerInTab(
  application: TestApplication,
  ui: Page,
  google: Awaited<ReturnType<typeof serveGoogle>>,
  { cancels = false } = {},
): Promise<void> {
  const address = ui.locator('#browser-address');
  await expect.poll(() => address.inputValue(), PATIENT).toContain('accounts.google.com');
  await address.focus();
  await expect.poll(() => address.inputValue(), PATIENT).toContain('code_challenge');
  const asked = new URL(await address.inputValue());
  const refused = `${asked.searchParams.get('redirect_uri')}?error=access_denied&state=${asked.searchParams.get('state')}`;
  const back = cancels ? refused : (await google.consent(asked.href)).href;
  const site = await startTestSite({
    '/': `<a href="${back.replaceAll('&', '&amp;')}">${cancels ? 'Cancel' : 'Allow'}</a>`,
  });
  onTestFinished(() => site[Symbol.asyncDispose]());
  await address.fill(`${site.origin}/`);
  await address.press('Enter');
  const tab = await eventually(async () => {
    const pages = (await application.browser()).contexts().flatMap((context) => context.pages());
    return (
      pages.find((page) => page.url().startsWith(site.origin)) ?? Promise.reject(new Error('No tab yet.'))
    );
  });
  await tab.getByRole('link').click(PATIENT);
}
