import { expect, test, vi } from 'vitest';

import { type CalendarMeetingsResult, localDateKey } from '#shared/integrations/calendar.ts';
import { serveMcp } from '../../providers/testing/mcp-server.ts';
import { openTestRuntime } from '../../testing/open-test-runtime.ts';
import { GOOGLE } from '../google/addresses.ts';
import { openTestGoogle } from '../testing/open-test-google.ts';
import { ADA, BOB, failure } from '../testing/test-google.ts';
import { dayResult } from './meetings.ts';
import { type CalendarRunOptions, createCalendarService } from './service.ts';

const EVENTS = '/calendar/v3/calendars/primary/events';
/**
 * The start alone decides the shape: with a "T" both ends become dateTime, otherwise both become
 * date. Start and end must therefore be of the same kind. For all-day events the end date is
 * exclusive, so a one-day holiday ends on the following date.
 */
const event = (summary: string, start: string, end: string, more = {}) => ({
  summary,
  ...(start.includes('T')
    ? { start: { dateTime: start }, end: { dateTime: end } }
    : { start: { date: start }, end: { date: end } }),
  ...more,
});
const TODAY = { scope: 'day', dayOffset: 0 };
/**
 * Gives undefined for a null result or one without a meetings field, which keeps "no answer"
 * distinct from the empty list of a day that was read and has nothing.
 */
const titles = (result: unknown) =>
  (result as CalendarMeetingsResult | null)?.meetings?.map(({ title }) => title);

// In New York this day lasts 25 hours, from 04:00Z on 2 November to 05:00Z on the 3rd. "Late"
// starts at 04:30Z, so a window of 24 hours would lose it, while "Tomorrow" starts exactly at the
// closing midnight and must stay out.
test('the day on which the clocks go back is read whole, and a holiday does not hide the next meeting', async () => {
  const { calendar, server } = await openTestGoogle(['calendar_read']);
  for (const one of [
    event('Holiday', '2025-11-02', '2025-11-03'),
    event('Holiday of tomorrow', '2025-11-03', '2025-11-04'),
    event('Over', '2025-11-02T14:00:00Z', '2025-11-02T15:30:00Z'),
    event('Late', '2025-11-03T04:30:00Z', '2025-11-03T05:30:00Z', {
      location: 'At https://acme.zoom.us/j/12?pwd=x1.',
    }),
    event('Tomorrow', '2025-11-03T05:00:00Z', '2025-11-03T06:00:00Z'),
  ]) {
    await server.ask(EVENTS, one);
  }
  // The reads below have to succeed although the token from the sign-in no longer works.
  server.expireAccessTokens();
  // The time is UTC on 2 November. After the clocks have changed, New York is five hours behind,
  // so the default 16:00 means 11:00 AM there.
  const read = (scope: string, time = '16:00') =>
    calendar.getGoogleCalendarMeetingsWithApi(
      { scope, timeZone: 'America/New_York' },
      { now: Date.parse(`2025-11-02T${time}Z`) },
    );
  expect(titles(await read('day'))).toEqual(['Holiday', 'Over', 'Late']);
  // 11:30 PM is 23 × 60 + 30 = 1410. The end, 12:30 AM, counts on past midnight as 1440 + 30 =
  // 1470, so it stays greater than the start. The holiday has no start minute and sorts as 1440,
  // behind 1410. The full stop that ends the location must not become part of the link.
  expect(await read('next')).toMatchObject({
    message: 'Next meeting: Late at 11:30 PM.',
    meetings: [{ startMinutes: 1410, endMinutes: 1470, joinUrl: 'https://acme.zoom.us/j/12?pwd=x1' }],
  });

  // It may be over for a minute only.
  expect([titles(await read('next', '15:30')), titles(await read('next', '15:31'))]).toEqual([
    ['Over'],
    ['Late'],
  ]);

  // Seen from 3 November, "Late" is already running at midnight, so it comes before the meeting
  // that starts then. For a later day the first in order is taken, whatever the time is now.
  const nextDay = await calendar.getGoogleCalendarMeetingsWithApi(
    { scope: 'next', dayOffset: 1, timeZone: 'America/New_York' },
    { now: Date.parse('2025-11-02T16:00Z') },
  );
  // A time that does not begin with a digit joins the sentence without "at".
  expect(nextDay.message).toBe('Next meeting: Late until 12:30 AM.');

  // The line break in the server's error must be folded into one space before the message reaches
  // the person.
  server.interfere(`GET ${EVENTS}`, () => failure(500, 'Backend\n Error'));
  expect(await read('day')).toMatchObject({
    ok: false,
    message: 'Google Calendar could not load meetings: Backend Error',
  });
  server.interfere(`GET ${EVENTS}`, () => null);
  expect((await read('day')).message).toMatch(/^Google Calendar could not be reached/);
  // Every page names a further one, so the reading would not end by itself. It must fail at its
  // limit, since a partial list would pass for the whole day.
  for (let page = 0; page < 10; page++) {
    server.interfere(`GET ${EVENTS}`, () => ({
      status: 200,
      body: { items: [], nextPageToken: `page${page}` },
    }));
  }
  await expect(calendar.readGoogleCalendarDay(new Date())).rejects.toThrow('read limit');
});

test('a tool server that fails on its second page is replaced by the API from the first', async () => {
  const { calendar, server, internet } = await openTestGoogle(['calendar_read']);
  const planning = event('Planning', '2025-03-14T09:00:00Z', '2025-03-14T10:00:00Z');
  await server.ask(EVENTS, planning);
  // The first page is good and promises a second, which then answers with text that is no page of
  // events.
  const run = ({ pageToken }: { pageToken?: unknown }) =>
    pageToken ? 'Broken' : { events: [planning], nextPageToken: 'two' };
  const mcp = serveMcp(internet, { endpoint: GOOGLE.mcp.google_calendar, tools: { list_events: { run } } });
  const options = { preferMcp: true, now: Date.parse('2025-03-14T08:00Z') };
  const day = await calendar.getGoogleCalendarMeetingsWithApi({ timeZone: 'UTC' }, options);
  // "Planning" is on the tool server's first page and in the API's answer. Seeing it once shows
  // that the half-read list was dropped and not merged.
  expect([day.source, titles(day), mcp.calls.length]).toEqual(['google_calendar_api', ['Planning'], 3]);
});

test('the widget is never shown the meetings of an account that is gone', async () => {
  const { post, get, remove, server, signIn, turn } = await openTestGoogle(['calendar_read']);
  // Two days back and three ahead leave room on both sides, so today is covered even if midnight
  // passes during the test.
  await server.ask(EVENTS, event('Ada’s week', localDateKey(Date.now(), -2), localDateKey(Date.now(), 3)));
  const params = { scope: 'day', dayOffset: 0 };
  const command = async () => (await post('/api/command', { action: 'get_calendar_meetings', params })).body;
  const snapshot = async () => (await get('/api/calendar/snapshot?dayOffset=0')).body.snapshot;
  expect(titles(await command())).toEqual(['Ada’s week']);
  // The second command is answered from what the first one kept. The window of 10 minutes is what
  // the choice of the next meeting subtracts from now: a meeting that ended at 10:00 still counts
  // at 10:10, and no longer at 10:11.
  expect(await command()).toMatchObject({
    cache: { hit: true },
    selection: { policy: { promotionWindowMinutes: 10 } },
  });
  expect(titles(await snapshot())).toEqual(['Ada’s week']);

  server.expireAccessTokens();
  // With the access token expired and its renewal refused, the turn must ask for permission again
  // instead of answering from the kept meetings.
  server.interfere('POST /token', () => ({ status: 400, body: { error: 'invalid_grant' } }));
  expect(await turn({ action: 'get_calendar_meetings', effect: 'read' })).toMatchObject({
    requiredPermissions: ['calendar_read'],
    message: expect.stringContaining('I’ll continue'),
  });

  await signIn(['calendar_read'], BOB);
  // The snapshot is looked at before the command, because the command reads for the new account
  // and could fill it.
  expect([await snapshot(), titles(await command())]).toEqual([null, []]);
  await remove('/api/connections/google-workspace');
  expect(await command()).toMatchObject({ needsLogin: true, reason: 'google_calendar_login_required' });
  expect(await turn({ action: 'get_calendar_meetings', effect: 'read' })).toMatchObject({
    requiredPermissions: ['calendar_read'],
  });
  expect((await get('/api/integrations/status')).body.ok).toBe(true);
});

test('a meeting that was added since is there when the person asks again, and in the widget when it was invited to', async () => {
  const { post, server, turn, approve } = await openTestGoogle(['calendar', 'calendar_read']);
  const ask = async () =>
    titles(await turn({ action: 'get_calendar_meetings', effect: 'read', task: TODAY }));
  const widget = async () =>
    titles((await post('/api/command', { action: 'get_calendar_meetings', params: TODAY })).body);
  expect([await ask(), await widget()]).toEqual([[], []]);
  // Added on the server behind the app's back, so nothing tells the app to drop what it kept; the
  // turn finds it by reading again.
  await server.ask(EVENTS, event('Fair', localDateKey(Date.now(), 0), localDateKey(Date.now(), 1)));
  expect(await ask()).toEqual(['Fair']);

  const task = { title: 'Review', attendees: [BOB], startsAt: `${localDateKey(Date.now(), 0)} 23:00` };
  const review = await turn({ action: 'send_calendar_invite', task: { ...task, durationMinutes: 30 } });
  expect(await approve(review)).toMatchObject({ ok: true });
  // The widget goes first, so it cannot profit from the turn's fresh read. Starting at 23:00 for
  // 30 minutes keeps the review within today.
  expect([await widget(), await ask()]).toEqual(Array(2).fill(['Fair', 'Review']));
});

test('when nothing is left today, the next meeting is tomorrow’s', async () => {
  const { server, turn } = await openTestGoogle(['calendar_read']);
  const next = () =>
    turn({ action: 'get_calendar_meetings', effect: 'read', task: { scope: 'next', dayOffset: 0 } });
  expect(await next()).toMatchObject({ message: 'No upcoming meetings were found today.', meetings: [] });
  await server.ask(EVENTS, event('Fair', localDateKey(Date.now(), 1), localDateKey(Date.now(), 2)));
  expect(await next()).toMatchObject({
    message: 'No more meetings today. Next meeting: Fair, tomorrow all day.',
    meetings: [{ title: 'Fair', time: 'Tomorrow all day' }],
  });
  // Both days now have just an all-day event, and today's wins.
  await server.ask(EVENTS, event('Holiday', localDateKey(Date.now(), 0), localDateKey(Date.now(), 1)));
  expect(titles(await next())).toEqual(['Holiday']);
  const [start, end] = ['09:00', '10:00'].map((time) =>
    new Date(`${localDateKey(Date.now(), 1)}T${time}`).toISOString(),
  );
  // A timed meeting tomorrow goes before what lasts all day today. The message then lacks "No more
  // meetings today", as the holiday is still on.
  await server.ask(EVENTS, event('Dentist', start!, end!));
  expect(await next()).toMatchObject({
    message: 'Next meeting: Dentist, tomorrow at 9:00 AM.',
    meetings: [{ title: 'Dentist', time: 'Tomorrow at 9:00 AM' }],
  });
});

test('where a meeting is and who comes can be asked', async () => {
  const { server, services } = await openTestGoogle(['calendar_read']);
  const at = (time: string) => new Date(`${localDateKey(Date.now(), 1)}T${time}`).toISOString();
  const attendees = [
    { email: ADA, self: true },
    { email: BOB, displayName: 'Bob', responseStatus: 'accepted' },
  ];
  await server.ask(EVENTS, event('Lunch', at('12:00'), at('13:00'), { location: 'Café Rosa', attendees }));
  const read = (scope: string) =>
    services.agentTurnCore.runKnownAction(null, 'get_calendar_meetings', { scope, dayOffset: 1 });
  // The person's own entry is left out of the guests.
  const guests = [{ email: BOB, name: 'Bob', answer: 'accepted' }];
  for (const scope of ['day', 'next']) {
    expect((await read(scope)).output).toMatchObject({
      meetings: [{ title: 'Lunch', place: 'Café Rosa', guests }],
    });
  }
});

test('a mail about the day holds its meetings, and none that the person has declined', async () => {
  const { server, turn } = await openTestGoogle(['calendar_read', 'gmail']);
  const at = (time: string) => new Date(`${localDateKey(Date.now(), 1)}T${time}`).toISOString();
  const declined = { attendees: [{ email: ADA, responseStatus: 'declined' }] };
  await server.ask(EVENTS, event('Pitch', at('08:00'), at('09:00'), declined));
  await server.ask(
    EVENTS,
    event('Call', at('15:00'), at('16:00'), { location: 'https://acme.zoom.us/j/12?pwd=x1' }),
  );
  const step = { goal: {}, approvalRequired: false, verification: 'Done' };
  const mail = { recipient: BOB, subject: 'Tomorrow', body: '$steps.day.output.message' };
  const steps = [
    {
      ...step,
      id: 'day',
      capability: 'get_calendar_meetings',
      input: { scope: 'day', dayOffset: 1 },
      dependsOn: [],
    },
    {
      ...step,
      id: 'mail',
      capability: 'send_email',
      input: mail,
      dependsOn: ['day'],
      approvalRequired: true,
    },
  ];
  const task_plan = { schemaVersion: 1, goal: 'Mail the day', steps };
  const review = await turn({ action: 'task_plan', details: { task_plan } });
  expect(review).toMatchObject({ reason: 'permission_required' });
  // The day's heading must be followed directly by the call, which rules out the declined pitch at
  // 8:00. The quote right after "Call" rules out its link, which would let any recipient in. The
  // line break may be escaped more than once, as the preview is turned into JSON here.
  expect(JSON.stringify(review.approvalPreview)).toMatch(
    /"\w+day, \w+ \d+:(?:\\n)+- 3:00 PM – 4:00 PM: Call"/,
  );
});

test('the calendar may be the first thing that a person uses', async () => {
  const { post, services } = await openTestRuntime();
  const policy = () => services.productPolicy.getDesktopProductPolicy();
  expect(policy()).toBeNull();
  await post('/api/connections/calendar/start');
  // The policy may arrive after the route has answered, hence the polling.
  await expect.poll(policy).not.toBeNull();
});

test('what is missing to read the calendar is asked for when the person opens it, and not before', async () => {
  const { services } = await openTestRuntime();
  const service = createCalendarService({
    ...services,
    read: async () => dayResult([]),
    setConnection: async () => {},
    ensurePolicy: async ({ interactive }) => interactive && services.hostedServices.requestAccess(),
    normalizeQuery: services.ai.normalizeCalendarQueryWithBackend,
  });
  // The background run has to come first: the interactive one requests access, after which the
  // policy would no longer be missing.
  await expect(service.run(null, TODAY, { background: true })).rejects.toThrow('could not be loaded');
  expect(await service.run(null, TODAY)).toMatchObject({ ok: true });
});

test('without an OAuth client the widget goes by the browser’s sign-in', async () => {
  const { post, get, services } = await openTestGoogle(['calendar_read']);
  await post('/api/command', { action: 'get_calendar_meetings', params: { scope: 'day', dayOffset: 0 } });
  const snapshot = async () => (await get('/api/calendar/snapshot?dayOffset=0')).body.snapshot;
  vi.stubEnv('ORVAN_GOOGLE_WORKSPACE_OAUTH_CLIENT_ID', '');
  expect(await snapshot()).toMatchObject({ ok: true });
  // Nothing but the browser's connection changes between the two looks, so that alone withdraws
  // the snapshot.
  await services.areas.providers.browserConnections.setBrowserConnection('calendar', false, {});
  expect(await snapshot()).toBeNull();
});

test('reads are shared, run one at a time, and are not kept across a change of connection or of day', async () => {
  const { services } = await openTestGoogle();
  const reads: PromiseWithResolvers<CalendarMeetingsResult>[] = [];
  let now = Date.now();
  const service = createCalendarService({
    ...services,
    // push returns the new length, so one less is the index of the read just added. Its promise
    // stays open until answer resolves it.
    read: () => reads[reads.push(Promise.withResolvers()) - 1]!.promise,
    setConnection: async () => {},
    ensurePolicy: async () => {},
    normalizeQuery: services.ai.normalizeCalendarQueryWithBackend,
    now: () => now,
  });
  const run = (options: CalendarRunOptions = {}, scope = 'day') =>
    service.run(null, { scope, dayOffset: 1 }, { preferConnectedAccount: true, ...options });
  // Waits for exactly one open read; two at once would make the poll fail. What is passed as
  // before runs while that read is still under way.
  async function answer(title: string, before?: () => unknown) {
    await expect.poll(() => reads.length).toBe(1);
    await before?.();
    reads.pop()?.resolve(dayResult([{ title, time: '', raw: '', startMinutes: null, endMinutes: null }]));
  }

  // The background read serves its own caller alone. The two full runs and the one for the next
  // meeting share the second read, so two answers settle four requests.
  const asked = [run({ background: true }), run(), run(), run({}, 'next')];
  await answer('Light');
  await answer('Rich');
  expect((await Promise.all(asked)).flatMap(titles)).toEqual(['Light', 'Rich', 'Rich', 'Rich']);
  // A light background result must not replace the richer one that is kept. The run after it gets
  // "Rich" with no read being answered.
  await Promise.all([run({ background: true, forceRefresh: true }), answer('Light')]);
  expect(titles(await run())).toEqual(['Rich']);

  const overtaken = [run({ forceRefresh: true }), run({ forceRefresh: true })];
  // Clearing in the middle of a read turns away both callers that share it, and the old account's
  // meetings reach neither.
  await answer('Old account', service.clear);
  expect(await Promise.all(overtaken)).toMatchObject(
    Array(2).fill({ reason: 'calendar_connection_changed' }),
  );
  // The clock moves two days while the read is open, so tomorrow means another date by the time it
  // ends, and the result must not be kept under it.
  await Promise.all([run(), answer('Yesterday’s', () => (now -= 2 * 86_400_000))]);
  expect(await service.readSnapshot(1, [])).toBeNull();
});
