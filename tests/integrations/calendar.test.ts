import type { Page } from 'playwright-core';
import { onTestFinished } from 'vitest';
import { localDateKey } from '#shared/integrations/calendar.ts';
import { startTestSite } from '#shell/testing/test-site.ts';
import { accessibilityFindings } from '../../apps/desktop-agent/renderer/testing/accessibility.ts';
import {
  BOB,
  failure,
  GOOGLE_CLIENT,
  serveGoogle,
} from '../../apps/desktop-agent/src/integrations/testing/test-google.ts';
import { openTestInternet } from '../../apps/desktop-agent/src/providers/testing/test-internet.ts';
import { conversationPlan } from '../../services/hosted/ai/conversation-plan.ts';
import { say } from '../fixture/conversation.ts';
import { expect, test } from '../fixture/test.ts';
import { eventually } from '../page-tools/browsing-fixture.ts';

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
  const plan = (action: string, effect: string, task: Record<string, unknown>) =>
    service.reply('planConversationTurn', {
      result: { ok: true, data: conversationPlan({ status: 'ready', action, effect, task }) },
    });
  const application = launch({ ...internet.env, ...GOOGLE_CLIENT, ...NO_WEB });
  const ui = await (await application.firstWindow()).page();

  /** Plays the user in the tab that has opened for Google. */
  async function answerGoogle({ cancels = false } = {}): Promise<void> {
    await ui.getByRole('dialog').getByRole('button', { name: 'Continue to Google' }).click(PATIENT);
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

  const startsAt = `${localDateKey(Date.now(), 3)} 10:00`;
  plan('send_calendar_invite', 'state_change', {
    title: 'Review',
    attendees: [BOB],
    startsAt,
    durationMinutes: 30,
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

const press = (ui: Page, name: string) => ui.getByRole('button', { name }).click(PATIENT);
