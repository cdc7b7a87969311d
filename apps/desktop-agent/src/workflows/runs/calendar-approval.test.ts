import { expect, test } from 'vitest';

import type { JsonRecord } from '#shared/checks.ts';
import { prepareWorkflowCalendarApproval } from './calendar-approval.ts';

test('a day that is told in words is asked about or shown as the day that is meant, before anything runs', async () => {
  const prepare = (
    startsAt: string | undefined,
    isConfigured = true,
    availability: JsonRecord = { ok: true },
  ) => {
    const calendarInvites = {
      googleWorkspaceApisDisabled: () => false,
      calendarInviteDraftFields: (task: JsonRecord) => (/^\d/.test(String(task.startsAt)) ? task : null),
      extractCalendarInviteWorkflowInputs: async ({ request, ...inputs }: JsonRecord) =>
        String(request).includes('Friday')
          ? { ok: true, inputs: { ...inputs, startsAt: '2027-01-01T09:00:00Z' } }
          : { ok: false, message: 'On which day?' },
      prepareGoogleCalendarInvite: async (plan: JsonRecord) =>
        isConfigured
          ? { available: true, valid: true, plan }
          : { available: true, valid: false, reason: 'google_calendar_oauth_not_configured' },
      checkGoogleCalendarInviteAvailability: async () => availability,
      googleCalendarInvitationReview: ({ startsAt }: JsonRecord) => ({
        title: 'Sync',
        attendees: ['a@x.io'],
        accountEmail: 'me@x.io',
        durationMinutes: 30,
        startsAt,
        timeZone: 'UTC',
      }),
    };
    const ai = { normalizeCalendarInviteWithBackend: async (task: JsonRecord) => task };
    const inputs = { title: 'Sync', attendees: 'a@x.io', startsAt };
    return prepareWorkflowCalendarApproval(
      { ai, googleApps: { calendarInvites } } as never,
      { skill: { action: 'send_calendar_invite' }, inputs } as never,
    );
  };

  expect((await prepare('Friday 9am'))?.approvalPreparation?.review).toContainEqual({
    label: 'Start',
    value: expect.stringMatching(/^Jan 1, 2027, 9:00.AM \(UTC\)$/),
  });
  expect(await prepare('soon')).toMatchObject({ needsUserInput: true, message: 'On which day?' });
  expect(await prepare(undefined)).toBeNull();
  // What is only asked or tried again needs no connection.
  const unread = { ok: false, message: 'Please retry.' };
  expect(await prepare('2027-01-01', true, unread)).toMatchObject({ ...unread, integration: null });
  const signedOut = await prepare('2027-01-01', true, { ...unread, needsLogin: true });
  expect(signedOut).toMatchObject({ integration: 'google_workspace' });
  // Google's own page does it.
  expect(await prepare('2027-01-01', false)).toBeNull();
});
