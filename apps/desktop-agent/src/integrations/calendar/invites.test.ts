import { expect, test } from 'vitest';

import { type JsonRecord, listOf, membersOf } from '#shared/checks.ts';
import { wholeDaysInWords } from '#shared/integrations/calendar.ts';
import { conversationPlan } from '../../../../../services/hosted/ai/conversation-plan.ts';
import { serveMcp } from '../../providers/testing/mcp-server.ts';
import { GOOGLE } from '../google/addresses.ts';
import { openTestGoogle } from '../testing/open-test-google.ts';
import { ADA, BOB, failure, loseReply } from '../testing/test-google.ts';

const EVENTS = '/calendar/v3/calendars/primary/events';
const action = 'send_calendar_invite';
const draft = {
  title: 'Review',
  attendees: [BOB],
  startsAt: '2027-03-28 01:30',
  timeZone: 'Europe/Oslo',
  durationMinutes: 60,
};
const busy = (start: string, end: string) => ({
  summary: 'Busy',
  start: { dateTime: `2027-03-28T${start}:00Z` },
  end: { dateTime: `2027-03-28T${end}:00Z` },
});

const textOfRequest = (request: unknown) => JSON.stringify(request);

async function openCalendar() {
  const google = await openTestGoogle(['calendar']);
  return {
    ...google,
    plan: async (changes = {}) =>
      (await google.invites.prepareGoogleCalendarInvite({ ...draft, ...changes })).plan!,
    sentEvents: async () =>
      listOf((await google.server.ask(EVENTS)).items).filter((one) => membersOf(one).summary !== 'Busy'),
  };
}

test('an invitation is reviewed, edited, and exists once although the reply to it is lost', async () => {
  const { turn, post, approve, server, sentEvents } = await openCalendar();
  await server.ask(EVENTS, busy('01:00', '02:00'));
  const first = await turn({ action, task: draft });
  expect(first).toMatchObject({
    message: expect.stringContaining('overlaps an existing meeting'),
    approvalPreview: {
      event: { accountEmail: ADA, description: '', conflicts: [{ startsAt: '2027-03-28T01:00:00.000Z' }] },
    },
  });
  const { approvalToken } = membersOf(first.permission);
  const revise = async (inputs: JsonRecord) =>
    (await post('/api/permissions/revise-calendar', { approvalToken, inputs })).body;
  expect(await revise({ title: '' })).toMatchObject({ reason: 'calendar_invite_details_invalid' });
  const revisions = await Promise.all([revise({ title: 'Møte' }), revise({ title: 'Møte' })]);
  expect(revisions.map(({ reason }) => reason).sort()).toEqual(['approval_expired', undefined]);
  expect(await approve(first)).toMatchObject({ reason: 'approval_expired' });
  expect(await sentEvents()).toEqual([]);

  server.interfere(`POST ${EVENTS}`, loseReply);
  const sent = await approve(membersOf(revisions.find(({ ok }) => ok)?.execution));
  expect(sent).toMatchObject({ ok: true, message: 'Calendar invitation sent for “Møte”.' });
  // The clocks go forward in the middle of it.
  const times = {
    start: { dateTime: '2027-03-28T00:30:00.000Z' },
    end: { dateTime: '2027-03-28T01:30:00.000Z' },
  };
  expect(await sentEvents()).toMatchObject([{ summary: 'Møte', attendees: [{ email: BOB }], ...times }]);
});

test('what was changed in the card stays changed when the next message changes something else', async () => {
  const { turn, post, approve, sentEvents } = await openCalendar();
  const task = { ...draft, startsAt: '2027-03-01 12:00', attendees: [BOB, 'zoe@example.com'] };
  const { permission } = await turn({ action, task: { ...task, description: 'Bring the contract.' } });
  const { approvalToken } = membersOf(permission);
  const inputs = {
    title: 'Lunch',
    attendees: BOB,
    description: 'Q&A: <name> &lt; 3, https://a.test/?id=1&b=2&region=eu',
  };
  await post('/api/permissions/revise-calendar', { approvalToken, inputs });
  const details = { relationship: 'continue_pending' };
  const next = await turn({ action, task: { durationMinutes: 90 }, details });
  await approve(next);
  expect(await sentEvents()).toMatchObject([
    {
      summary: 'Lunch',
      description: 'Q&A: &lt;name> &amp;lt; 3, https://a.test/?id=1&b=2&amp;region=eu',
      attendees: [{ email: BOB }],
    },
  ]);
});

test('what is still being changed in the card counts for the next message, also after a restart', async () => {
  const { turn, post, get, approve, restart, sentEvents } = await openCalendar();
  const first = await turn({ action, task: { ...draft, startsAt: '2027-03-01 12:00' } });
  const { approvalToken } = membersOf(first.permission);
  const typed = { values: { title: 'Planning for spring', durationMinutes: '45' } };
  await post('/api/permissions/draft', { approvalToken, draft: typed });
  restart();
  const { proposals } = (await get('/api/proposals?threadId=thread-0001')).body;
  expect(proposals).toMatchObject([{ state: 'waits', draft: typed }]);

  const details = { relationship: 'continue_pending' };
  const next = await turn({ action, task: { attendees: [BOB, 'carla@example.com'] }, details });
  expect(await approve(first)).toMatchObject({ proposal: { state: 'replaced' } });
  await approve(next);
  expect(await sentEvents()).toMatchObject([
    {
      summary: 'Planning for spring',
      attendees: [{ email: BOB }, { email: 'carla@example.com' }],
      end: { dateTime: '2027-03-01T11:45:00.000Z' },
    },
  ]);
});

test('what is typed in the card while the next message is planned goes on in the card that comes of it', async () => {
  const { turn, post, get, server } = await openCalendar();
  const first = await turn({ action, task: { ...draft, startsAt: '2027-03-01 12:00' } });
  const { approvalToken } = membersOf(first.permission);
  const type = (values: JsonRecord) =>
    post('/api/permissions/draft', { approvalToken, draft: { values: { title: 'Spring', ...values } } });
  await type({});
  server.interfere(`GET ${EVENTS}`, async (work) => {
    await type({ description: 'Bring a p' });
    return work();
  });
  await turn({ action, task: { durationMinutes: 90 }, details: { relationship: 'continue_pending' } });
  // The last letters are on their way when the new card comes.
  await type({ description: 'Bring a pen.' });
  const { proposals } = (await get('/api/proposals?threadId=thread-0001')).body;
  expect(proposals).toMatchObject([
    { state: 'replaced' },
    { state: 'waits', draft: expect.objectContaining({ values: { description: 'Bring a pen.' } }) },
  ]);
});

test('as a step of a longer task, too, guests get what the card showed, and nothing that was written for us', async () => {
  const { turn, post, approve, sentEvents } = await openCalendar();
  const step = (id: string, capability: string, input: JsonRecord) => ({
    id,
    capability,
    input,
    dependsOn: [],
    approvalRequired: true,
    verification: 'Invite people to a meeting',
  });
  const invite = step('invite', action, {
    ...draft,
    startsAt: '2027-03-01 12:00',
    attendees: [BOB, 'zoe@example.com'],
  });
  const mail = step('mail', 'send_email', { recipient: BOB, subject: 'Lunch', body: 'See you there.' });
  const task_plan = { schemaVersion: 1, goal: 'Invite, then mail', steps: [invite, mail] };
  const { permission } = await turn({ action: 'task_plan', details: { task_plan } });
  const { approvalToken } = membersOf(permission);
  await post('/api/permissions/revise-calendar', { approvalToken, inputs: { attendees: BOB } });
  const details = { relationship: 'continue_pending' };
  await turn({ action, task: { durationMinutes: 90 }, details });
  // A planner may also plan all steps anew, and say only what changes.
  const steps = [{ ...invite, id: 'step1', input: { durationMinutes: 60 } }, mail];
  const amended = { ...task_plan, steps };
  await approve(await turn({ action: 'task_plan', details: { ...details, task_plan: amended } }));
  expect(await sentEvents()).toMatchObject([
    {
      summary: draft.title,
      attendees: [{ email: BOB }],
      start: { dateTime: '2027-03-01T11:00:00.000Z' },
      end: { dateTime: '2027-03-01T12:00:00.000Z' },
    },
  ]);
  expect((await sentEvents()).map((event) => membersOf(event).description ?? '')).toEqual(['']);
});

test('an all-day event is told by its day in the calendar, whatever zone the invitation is in', async () => {
  const { turn, server } = await openCalendar();
  const items = [{ start: { date: '2027-03-28', timeZone: 'UTC' }, end: { date: '2027-03-29' } }];
  server.interfere(`GET ${EVENTS}`, () => ({ status: 200, body: { timeZone: 'Europe/Berlin', items } }));
  const task = { ...draft, startsAt: '2027-03-28T18:00', timeZone: 'Asia/Tokyo' };
  const { approvalPreview } = await turn({ action, task });
  const [conflict] = listOf(membersOf(approvalPreview?.event).conflicts).map(membersOf);
  expect(wholeDaysInWords(conflict ?? {}, 'Asia/Tokyo', 'en')).toBe('Mar 28, 2027, all day');
});

test('an invitation whose time was taken after its review is reviewed again, with the overlap', async () => {
  const { turn, approve, server, sentEvents } = await openCalendar();
  const first = await turn({ action, task: draft });
  await server.ask(EVENTS, busy('01:00', '02:00'));
  const again = await approve(first);
  expect(again).toMatchObject({
    message: expect.stringContaining('new overlap'),
    approvalPreview: { event: { title: 'Review', conflicts: [{ startsAt: '2027-03-28T01:00:00.000Z' }] } },
  });
  expect(await sentEvents()).toEqual([]);
  expect(await approve(again)).toMatchObject({ ok: true });
  expect(await sentEvents()).toHaveLength(1);
});

test('all that was approved for another account is shown again, and sent from the present one', async () => {
  const { turn, approve, server, signIn } = await openTestGoogle(['gmail', 'calendar']);
  const mail = { recipient: BOB, subject: 'Hello', body: 'Hi' };
  const asked = [await turn({ action: 'send_email', task: mail }), await turn({ action, task: draft })];
  await signIn(['gmail', 'calendar'], BOB);
  const again = [];
  for (const one of asked) again.push(await approve(one));
  const shown = { reason: 'permission_required', message: expect.stringContaining(`from ${BOB}`) };
  expect(again).toMatchObject([
    { ...shown, approvalPreview: { messages: [mail] } },
    { ...shown, approvalPreview: { event: { title: 'Review', attendees: [BOB], accountEmail: BOB } } },
  ]);
  expect(server.posted).toEqual([]);
  for (const one of again) expect(await approve(one)).toMatchObject({ ok: true });
  expect(server.posted).toHaveLength(2);
});

test('an invitation can be moved by what its card shows, and by what is read for it', async () => {
  const { turn, server, service } = await openCalendar();
  await server.ask(EVENTS, busy('01:00', '02:00'));
  await turn({ action, task: { ...draft, title: 'Lunch' } });

  const envelope = { schemaVersion: 1, capability: action, ok: true, status: 'ready' };
  const inputs = {
    ...draft,
    attendees: BOB,
    startsAt: '2027-03-28T04:00',
    description: '',
    addGoogleMeet: false,
  };
  service.reply('extractCalendarInviteInputs', { result: { ...envelope, inputs } });
  const read = { id: 'day', capability: 'get_calendar_meetings', input: { scope: 'day', dayOffset: 1 } };
  const move = { id: 'move', capability: action, input: { title: 'Lunch' }, dependsOn: ['day'] };
  const step = { verification: 'Done', approvalRequired: false, dependsOn: [] };
  const steps = [
    { ...step, ...read },
    { ...step, ...move, approvalRequired: true },
  ];
  const details = {
    relationship: 'continue_pending',
    task_plan: { schemaVersion: 1, goal: 'After my last meeting', steps },
  };
  const moved = await turn({ action: 'task_plan', details });
  expect(moved).toMatchObject({ approvalPreview: { event: { startsAt: '2027-03-28T02:00:00.000Z' } } });

  await turn({ action, task: { durationMinutes: 30 }, details: { relationship: 'continue_pending' } });
  const [, second, third] = service.requestsTo('/ai/operations/planConversationTurn').map(textOfRequest);
  expect(second).toContain('"overlaps":[{"startsAt":"2027-03-28T03:00","endsAt":"2027-03-28T04:00"}]');
  expect(third).toContain('"startsAt":"2027-03-28T04:00"');
  expect(third).not.toMatch(/01:30|T03:00|"isReadAnew":true/);
  expect(service.requestsTo('/ai/operations/extractCalendarInviteInputs')).toHaveLength(1);
});

test('a task asks about the invitation as it was edited, also once it is loaded again', async () => {
  const { turn, post, get } = await openCalendar();
  const asked = async () => {
    const { tasks } = (await get('/api/task-history')).body;
    const { task } = (await get(`/api/task-history/${membersOf(listOf(tasks)[0]).id}`)).body;
    return membersOf(membersOf(membersOf(task).result).execution);
  };
  const { approvalToken } = membersOf((await turn({ action, task: draft })).permission);
  const inputs = { title: 'Lunch' };
  const { body } = await post('/api/permissions/revise-calendar', { approvalToken, inputs });
  const { permission } = membersOf(body.execution);
  expect(permission).not.toMatchObject({ approvalToken });
  expect(await asked()).toMatchObject({ permission, approvalPreview: { event: inputs } });
});

test('an invitation that could not be sent waits as the person left it, and is sent once they say so again', async () => {
  const { turn, post, approve, server, signIn, sentEvents } = await openCalendar();
  const { permission } = await turn({ action, task: { ...draft, startsAt: '2027-03-01 12:00' } });
  const { approvalToken } = membersOf(permission);
  const inputs = { title: 'Lunch', startsAt: '2027-03-01T16:00' };
  let waiting = (await post('/api/permissions/revise-calendar', { approvalToken, inputs })).body.execution;
  for (const [request, reply, told] of [
    ['GET', { status: 200, body: {} }, /^I couldn’t verify/],
    ['POST', failure(403, 'Too many.'), /^Google Calendar could not create/],
  ] as const) {
    server.interfere(`${request} ${EVENTS}`, () => reply);
    waiting = await approve(membersOf(waiting));
    expect(waiting).toMatchObject({
      reason: 'permission_required',
      message: expect.stringMatching(told),
      approvalPreview: { event: { title: 'Lunch', attendees: [BOB] } },
    });
    expect(await sentEvents()).toEqual([]);
  }
  server.expireAccessTokens();
  server.interfere('POST /token', () => ({ status: 400, body: { error: 'invalid_grant' } }));
  waiting = await approve(membersOf(waiting));
  expect(waiting).toMatchObject({
    reason: 'permission_required',
    requiredPermissions: ['calendar'],
    approvalPreview: { event: { title: 'Lunch' } },
  });
  await signIn(['calendar']);
  expect(await approve(membersOf(waiting))).toMatchObject({ ok: true });
  expect(await sentEvents()).toMatchObject([
    { summary: 'Lunch', start: { dateTime: '2027-03-01T15:00:00.000Z' } },
  ]);
});

test('a plan that is run again sends nothing, and one whose fate is unknown is not called failed', async () => {
  const { invites, plan, server, sentEvents } = await openCalendar();
  const approved = await plan();
  server.interfere(`POST ${EVENTS}`, () => null);
  await expect(invites.runGoogleCalendarInvitePlan(approved)).rejects.toMatchObject({ outcomeUnknown: true });
  server.interfere(`POST ${EVENTS}`, () => failure(401, ''));
  expect(await invites.runGoogleCalendarInvitePlan(approved)).toMatchObject({ ok: true });
  expect((await invites.runGoogleCalendarInvitePlan(approved)).message).toContain('already exists');
  expect(await sentEvents()).toHaveLength(1);
});

test('an invitation says what became of its Meet link, also as one step of a longer task', async () => {
  const { invites, plan, server } = await openCalendar();
  const hangoutLink = 'https://meet.google.com/abc-defg-hij';
  for (const [startsAt, conference, told] of [
    ['2027-03-01 10:00', { hangoutLink }, `“Review”. Google Meet: ${hangoutLink}`],
    ['2027-03-01 12:00', {}, 'did not provide a Meet link'],
  ] as const) {
    server.interfere(`POST ${EVENTS}`, async (work) => {
      const { status, body } = await work();
      return { status, body: { ...membersOf(body), ...conference } };
    });
    const approved = await plan({ startsAt, addGoogleMeet: true });
    expect((await invites.runGoogleCalendarInvitePlan(approved)).message).toContain(told);
  }
});

test('nothing is sent for a time that is unclear, taken or unread, or from another account', async () => {
  const { invites, plan, server, signIn } = await openCalendar();
  const reasonOf = async (given: JsonRecord) => (await invites.runGoogleCalendarInvitePlan(given)).reason;
  for (const startsAt of ['2027-03-28 02:30', '2027-10-31 02:30']) {
    expect(await reasonOf(await plan({ startsAt }))).toBe('calendar_time_invalid');
  }
  expect(await invites.runGoogleCalendarInvitePlan(await plan({ timeZone: 'BST' }))).toMatchObject({
    message: expect.stringContaining('which time zone “BST” is'),
    clarification: { fields: ['timeZone'] },
  });
  const free = [
    busy('01:30', '02:00'),
    { ...busy('00:00', '02:00'), transparency: 'transparent' },
    { ...busy('00:00', '02:00'), attendees: [{ email: 'ADA@example.com', responseStatus: 'declined' }] },
  ];
  server.interfere(`GET ${EVENTS}`, () => ({ status: 200, body: { items: free } }));
  expect(await invites.checkGoogleCalendarInviteAvailability(await plan(), {})).toMatchObject({ ok: true });
  for (const body of [{}, { items: [{ start: { date: '2027-03-28' } }] }]) {
    server.interfere(`GET ${EVENTS}`, () => ({ status: 200, body }));
    expect(await reasonOf(await plan())).toBe('calendar_availability_unavailable');
  }

  await server.ask(EVENTS, busy('01:00', '02:00'));
  const ofAda = await plan({ conflictPolicy: 'warn' });
  expect([await reasonOf(await plan()), await reasonOf(ofAda)]).toEqual([
    'calendar_time_conflict',
    'calendar_conflicts_changed',
  ]);
  await signIn(['calendar'], BOB);
  expect(await reasonOf(ofAda)).toBe('google_workspace_account_changed');
  expect(server.posted).toEqual([]);
});

test('an invitation that the tool server named itself is known again, and never goes to the API as well', async () => {
  const { invites, plan, internet, server } = await openCalendar();
  const events: JsonRecord[] = [];
  let keepsTitle = true;
  const create = ({ startTime, endTime, summary, attendees }: JsonRecord) => {
    const times = { start: { dateTime: startTime }, end: { dateTime: endTime } };
    events.push({
      id: `server${events.length}`,
      summary: keepsTitle ? summary : 'Other',
      attendees,
      ...times,
    });
    return events.at(-1);
  };
  const tools = {
    list_events: { run: () => ({ events }) },
    get_event: { run: () => events.at(-1) },
    create_event: { run: create },
  };
  serveMcp(internet, { endpoint: GOOGLE.mcp.google_calendar, tools });
  const run = (given: JsonRecord) => invites.runGoogleCalendarInvitePlan(given, { preferMcp: true });
  const approved = await plan();
  expect(await run(approved)).toMatchObject({ ok: true, source: 'google_calendar_mcp' });
  expect((await run(approved)).message).toContain('already exists');
  keepsTitle = false;
  await expect(run(await plan({ startsAt: '2027-04-01 09:00' }))).rejects.toMatchObject({
    outcomeUnknown: true,
  });
  expect([events.length, server.posted]).toEqual([2, []]);
});

test('an invitation that has waited beyond its time is not sent before the person knows', async () => {
  const { invites, plan, sentEvents } = await openCalendar();
  const late = await plan({ startsAt: '2025-03-14 09:30' });
  const reviewedBefore = { ...late, preparedAt: Date.parse('2025-03-13') };
  expect(await invites.runGoogleCalendarInvitePlan(reviewedBefore)).toMatchObject({
    reason: 'calendar_conflicts_changed',
    message: expect.stringContaining('passed while the invitation waited'),
  });
  expect(await sentEvents()).toEqual([]);
  expect(await invites.runGoogleCalendarInvitePlan(late)).toMatchObject({ ok: true });
});

test('an invitation to a time that is over is shown with a warning', async () => {
  const { turn } = await openCalendar();
  expect(await turn({ action, task: { ...draft, startsAt: '2025-03-14 09:30' } })).toMatchObject({
    reason: 'permission_required',
    message: expect.stringContaining('has already passed'),
  });
});

test('a description that the next message refuses is gone, and one that it leaves alone stays', async () => {
  const { turn, post, service } = await openCalendar();
  await turn({ action, task: { ...draft, description: 'Bring the contract.' } });
  for (const [message, description] of [
    ['Half an hour, please', 'Bring the contract.'],
    ['No description please, and half an hour', ''],
  ] as const) {
    const data = conversationPlan({
      status: 'ready',
      effect: 'state_change',
      action,
      task: { durationMinutes: 30 },
      details: { relationship: 'continue_pending' },
    });
    service.reply('planConversationTurn', { result: { ok: true, data } });
    const { execution } = (await post('/api/agent-turn', { message, threadId: 'thread-0001' })).body;
    expect(execution).toMatchObject({ approvalPreview: { event: { description, durationMinutes: 30 } } });
  }
});

test('an appointment for the person alone has them as its guest, without a question where the account is known', async () => {
  const { turn, service, post } = await openCalendar();
  const envelope = { schemaVersion: 1, capability: action, ok: true, status: 'ready' };
  const inputs = { ...draft, attendees: 'me', description: '', addGoogleMeet: false };
  service.reply('extractCalendarInviteInputs', { result: { ...envelope, inputs } });
  const task = { ...draft, attendees: 'me' };
  expect(await turn({ action, task })).toMatchObject({ approvalPreview: { event: { attendees: [ADA] } } });
  await post('/api/connections/google-workspace/revoke', {});
  service.reply('extractCalendarInviteInputs', { result: { ...envelope, inputs } });
  expect(await turn({ action, task })).toMatchObject({ message: expect.stringMatching(/^What is your own/) });
});

test('what the request leaves open is asked for, and the answer completes the same draft', async () => {
  const { turn, service } = await openCalendar();
  const envelope = { schemaVersion: 1, capability: action, ok: true };
  const clarification = { message: 'When should it start?', fields: ['startsAt'] };
  const partialInputs = { title: 'Renewal', attendees: BOB, durationMinutes: 45 };
  service.reply('extractCalendarInviteInputs', {
    result: { ...envelope, status: 'needs_input', clarification, partialInputs },
  });
  expect(await turn({ action, task: { description: 'Bring the quote.' } })).toMatchObject({
    message: clarification.message,
  });

  const details = { relationship: 'continue_pending' };
  expect(await turn({ action, task: { startsAt: '2027-04-01T09:00:00+02:00' }, details })).toMatchObject({
    reason: 'permission_required',
    approvalPreview: { event: { ...partialInputs, attendees: [BOB], description: 'Bring the quote.' } },
  });
});
