import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';

import { resumesFolder } from '#common/documents/saved-files.ts';
import { membersOf } from '#shared/checks.ts';
import type { JobSearchChatReply, JobSearchChatRequest, JobSearchState } from '#shared/jobs/job-search.ts';
import { examplePolicy } from '#shared/policy/example/example-policy.ts';
import { dispatchDesktopRequest } from '../../runtime/dispatch.ts';
import { openTestRuntime } from '../../testing/open-test-runtime.ts';
import { createJobSearchRouteHandler, type JobSearchRouteTools } from '../job-search-routes.ts';
import { changeSchedule } from '../schedule/schedule-store.ts';

const { copy } = examplePolicy().jobSearchPresentation;
const job = { title: 'Designer', company: 'Acme', applyUrl: 'https://acme.example/jobs/1' };
const link = 'https://www.linkedin.com/in/ada';

/** A conversation whose state the test sends back, as a page does. */
async function openConversation() {
  const { service, post, get, remove, rootDir } = await openTestRuntime();
  service.reply('researchJobListingsWithAI', { result: { ok: true, data: { jobs: [job] } } });
  let state: Partial<JobSearchState> | undefined;

  async function ask(turn: JobSearchChatRequest = {}): Promise<JobSearchChatReply> {
    const { status, body } = await post('/api/job-search/chat', { state, ...turn });
    expect(status).toBe(200);
    const reply = body as unknown as JobSearchChatReply;
    state = reply.execution.jobSearchState;
    return reply;
  }

  return {
    service,
    get,
    post,
    remove,
    rootDir,
    ask,
    /** What the person's next message is taken for. */
    understand: (turn: object) =>
      service.reply('interpretJobSearchTurnWithAI', { result: { message: '', ...turn } }),
    stage: () => state?.stage,
    inputs: () => state?.inputs,
    startAfresh: () => {
      state = undefined;
    },
  };
}

test('leads from the first wish to jobs and a schedule, and knows all of it the next time', async () => {
  const { ask, understand, stage, inputs, startAfresh, get } = await openConversation();
  expect((await ask()).assistantMessage).toBe(copy.welcome);
  understand({ action: 'search', roles: ['Designer'], locations: ['Oslo'] });
  expect((await ask({ message: 'Design jobs in Oslo' })).assistantMessage).toBe(copy.missingBackground);
  understand({ action: 'update_profile', experience: 'Designed shops.' });
  await ask({ message: 'I designed shops.' });
  expect(stage()).toBe('review');

  const found = await ask({ choice: 'search' });
  expect(found).toMatchObject({ status: 'completed', execution: { resultLayout: 'job_search_results' } });
  expect(found.assistantMessage).toContain('Acme');
  // Who looks at results and changes a wish wants to see others.
  understand({ action: 'update_profile', locations: ['Bergen'] });
  expect((await ask({ message: 'Rather in Bergen' })).assistantMessage).toContain('Acme');

  const scheduleOptions = { time: '09:00', timeZone: 'Europe/Oslo', weekday: 1 };
  expect(
    (await ask({ choice: 'weekly', scheduleOptions: { ...scheduleOptions, weekday: 7 } })).assistantMessage,
  ).toBe('Choose a weekday.');
  await ask({ choice: 'weekly', scheduleOptions });
  expect((await get('/api/job-search/schedule')).body.schedule).toBeNull();
  await ask({ choice: 'confirm' });
  expect(stage()).toBe('results');
  const { schedule } = (await get('/api/job-search/schedule')).body;
  expect(schedule).toMatchObject({ cadence: 'weekly', ...scheduleOptions, locations: ['Bergen'] });

  startAfresh();
  await ask();
  expect(stage()).toBe('review');
  expect(inputs()).toMatchObject({
    roles: ['Designer'],
    locations: ['Bergen'],
    experience: 'Designed shops.',
  });
});

test.each<[string, object, string]>([
  [
    'names another time',
    { action: 'weekly', scheduleOptions: { time: '10:00', weekday: 6 } },
    'confirm_schedule',
  ],
  ['is asked back', { action: 'clarify', message: 'Saturday at 10 in the morning?' }, 'results'],
  ['wants something else', { action: 'resume_suggestions' }, 'results'],
  ['is not understood', { action: 'weekly', scheduleOptions: { time: '10:00' } }, 'confirm_schedule'],
])(
  'whoever refuses a schedule and %s never gets it by a yes that nobody asked for',
  async (_name, turn, next) => {
    const { ask, understand, stage, get } = await openConversation();
    await ask({ preferenceUpdates: { roles: ['Designer'], experience: 'Designed shops.' } });
    await ask({ choice: 'search' });
    const friday = { time: '19:00', timeZone: 'Europe/Oslo', weekday: 5 };
    await ask({ choice: 'weekly', scheduleOptions: friday });
    understand(turn);
    const { assistantMessage } = await ask({ message: 'No, Saturdays at 10' });
    expect(stage()).toBe(next);
    await ask({ choice: 'confirm' });
    const schedule = (await get('/api/job-search/schedule')).body.schedule as JobSearchState['schedule'];
    const asked = /Shall I search weekly at (\S+) .* on (\w+)\?$/.exec(assistantMessage)?.slice(1);
    const days: Readonly<Record<number, string>> = { 5: 'Friday', 6: 'Saturday' };
    expect(schedule && [schedule.time, days[schedule.weekday ?? 0]]).toEqual(asked ?? null);
    expect(stage()).toBe('results');
  },
);

test('whoever names a time and other wishes at once gets both, and is told which search ends for it', async () => {
  const { ask, understand, startAfresh, get } = await openConversation();
  const scheduled = async () => (await get('/api/job-search/schedule')).body.schedule;
  await ask({
    taskId: 'own',
    preferenceUpdates: { roles: ['Designer', 'Pilot'], experience: 'Designed shops.' },
  });
  const friday = { time: '18:30', timeZone: 'Europe/Oslo', weekday: 5 };
  understand({ action: 'weekly', roles: ['Designer'], scheduleOptions: friday });
  const asked = 'Shall I search weekly at 18:30 (Europe/Oslo) on Friday?';
  expect((await ask({ taskId: 'own', message: 'Every Friday, only as a designer' })).assistantMessage).toBe(
    `I will look for: Designer. ${asked}`,
  );
  understand({ action: 'update_profile', locations: ['Oslo'] });
  expect((await ask({ taskId: 'own', message: 'Yes, but only in Oslo' })).assistantMessage).toBe(
    `I will look for: Designer; Oslo. ${asked}`,
  );
  await ask({ taskId: 'own', choice: 'confirm' });
  expect(await scheduled()).toMatchObject({ ...friday, roles: ['Designer'], locations: ['Oslo'] });

  startAfresh();
  await ask({ taskId: 'brother' });
  await ask({ taskId: 'brother', preferenceUpdates: { roles: ['Baker'] } });
  for (const choice of ['daily', 'off'] as const) {
    expect((await ask({ taskId: 'brother', choice })).assistantMessage).toMatch(
      /\? The weekly search for “Designer; Oslo” ends then\.$/,
    );
  }
});

test('a schedule looks for what stands in the panel when it is saved, and says so where the question named other wishes', async () => {
  const { ask, service, get, post } = await openConversation();
  const taskId = 'task';
  await ask({ taskId, preferenceUpdates: { roles: ['Designer'], experience: 'Designed shops.' } });
  const { jobSearchState: state } = (await ask({ taskId, choice: 'weekly' })).execution;
  service.reply('interpretJobSearchTurnWithAI', async () => {
    await post('/api/job-search/chat', { taskId, state, preferenceUpdates: { roles: ['Pilot'] } });
    return { result: { action: 'confirm', message: '' } };
  });
  expect((await ask({ taskId, message: 'Yes' })).assistantMessage).toMatch(
    /^I will look for: Pilot\. I will search weekly /,
  );
  expect((await get('/api/job-search/schedule')).body.schedule).toMatchObject({ roles: ['Pilot'] });
  await ask({ taskId, choice: 'daily' });
  expect((await ask({ taskId, choice: 'confirm' })).assistantMessage).toMatch(/^I will search daily /);
});

test('a résumé that the person has removed is neither offered nor searched with', async () => {
  const { ask, post, remove, stage, inputs, startAfresh, get } = await openConversation();
  const upload = async (text: string) => {
    const content = Buffer.from(text.repeat(3)).toString('base64');
    const { body } = await post('/api/job-search/resume', { filename: 'cv.txt', content });
    return (body.resume as { id: string }).id;
  };
  const scheduled = async () => (await get('/api/job-search/schedule')).body.schedule;

  const resumeId = await upload('Ada has designed shops for years. ');
  await ask();
  await ask({ preferenceUpdates: { roles: ['Designer'] } });
  await ask({ choice: 'uploaded_resume', resumeId });
  await ask({ choice: 'weekly' });
  expect((await ask({ choice: 'confirm' })).assistantMessage).toMatch(/next search is on \w+day, /);
  expect(await scheduled()).toMatchObject({ resumeId });

  await remove(`/api/documents?id=${resumeId}`);
  startAfresh();
  expect((await ask()).assistantMessage).toBe(copy.missingBackground);
  expect([stage(), inputs()]).toMatchObject(['background', { roles: ['Designer'], resumeId: 'none' }]);

  const newer = await upload('Ada has flown planes for years. ');
  expect(await scheduled()).toMatchObject({ resumeId: newer });
  startAfresh();
  expect((await ask()).assistantMessage).toContain(copy.savedBackground);
});

test('a password in what the person told of their work stays there, but in no file of the search', async () => {
  const { ask, understand, get, rootDir } = await openConversation();
  const experience = 'My shops are on garden.example, the password is Tulip-Photos3.';
  await ask({ preferenceUpdates: { roles: ['Designer'] } });
  understand({ action: 'update_profile', experience });
  await ask({ message: experience });
  await ask({ choice: 'weekly' });
  await ask({ choice: 'confirm' });
  expect((await get('/api/job-search/schedule')).body.schedule).toMatchObject({ experience });
  for (const file of ['wishes.json', 'schedule.json']) {
    const written = await readFile(join(resumesFolder(rootDir), file), 'utf8');
    expect(written).toContain('the password is [redacted:');
  }
});

test('wishes changed in the panel and by a message at the same time all hold, also for the schedule', async () => {
  const { ask, understand, get, post, inputs, startAfresh, rootDir } = await openConversation();
  const taskId = 'task';
  const scheduled = async () => (await get('/api/job-search/schedule')).body.schedule;
  await ask({ taskId });
  await ask({ taskId, preferenceUpdates: { roles: ['Designer'], locations: ['Paris', 'Rome'] } });
  understand({ action: 'update_profile', experience: 'Designed shops.' });
  await ask({ taskId, message: 'I designed shops.' });
  await ask({ taskId, choice: 'weekly' });
  const { jobSearchState: state } = (await ask({ taskId, choice: 'confirm' })).execution;

  const told = { locations: ['Paris', 'Rome', 'Oslo'], preferencesExtra: 'Remote' };
  understand({ action: 'update_profile', ...told, experience: 'Designed shops. Led a team.' });
  await ask({ taskId, message: 'Remote, and in Oslo, too' });
  // The panel still shows what was there before the message.
  const preferenceUpdates = {
    locations: ['Paris', 'Bergen'],
    preferencesExtra: 'No travel',
    experience: 'Designed shops. Speaks German.',
  };
  await post('/api/job-search/chat', { taskId, state, preferenceUpdates });
  const both = {
    locations: ['Paris', 'Oslo', 'Bergen'],
    preferencesExtra: 'No travel; Remote',
    experience: 'Designed shops. Speaks German. Led a team.',
  };
  expect(await scheduled()).toMatchObject({ cadence: 'weekly', roles: ['Designer'], ...both });
  await ask({ taskId, choice: 'edit_preferences' });
  expect(inputs()).toMatchObject(both);

  // Whoever looks for something else once still gets the jobs of the schedule.
  startAfresh();
  await ask({ taskId: 'another' });
  await ask({ taskId: 'another', preferenceUpdates: { roles: ['Pilot'], locations: ['Lyon'] } });
  const schedule = await scheduled();
  expect(schedule).toMatchObject({ roles: ['Designer'], ...both });

  // Beside its last results they go on with that search.
  const results = 'job-search-1';
  await changeSchedule(rootDir, String(membersOf(schedule).revision), { followedTasks: [taskId, results] });
  startAfresh();
  await ask({ taskId: results });
  expect(inputs()).toMatchObject({ roles: ['Designer'], ...both });
  await ask({ taskId: results, preferenceUpdates: { locations: ['Turin'] } });
  expect(await scheduled()).toMatchObject({ roles: ['Designer'], locations: ['Turin'] });
});

test('a message that the person has stopped changes no wish', async () => {
  const { ask, understand, post, inputs } = await openConversation();
  const taskId = 'task';
  await ask({ taskId });
  const { jobSearchState: state } = (await ask({ taskId, preferenceUpdates: { locations: ['Oslo'] } }))
    .execution;
  understand({ action: 'update_profile', locations: ['Bergen'] });
  const message = 'Only in Bergen from now on';
  await post('/api/job-search/chat', { taskId, state, message }, AbortSignal.abort());
  await ask({ taskId, choice: 'edit_preferences' });
  expect(inputs()).toMatchObject({ locations: ['Oslo'] });
});

test('a corrected address of the person wins over the one that the last search used', async () => {
  const { ask, inputs, startAfresh } = await openConversation();
  await ask();
  const preferenceUpdates = { roles: ['Designer'], experience: 'Designed shops.', linkedinUrl: link };
  await ask({ preferenceUpdates });
  await ask({ choice: 'search' });
  expect(
    (await ask({ preferenceUpdates: { linkedinUrl: 'https://example.com/ada' } })).assistantMessage,
  ).toBe(copy.invalidLinkedInUrl);
  expect(inputs()?.linkedinUrl).toBe(link);
  await ask({ preferenceUpdates: { linkedinUrl: '' } });
  startAfresh();
  await ask();
  expect(inputs()).toMatchObject({ linkedinUrl: '', roles: ['Designer'] });
});

test.each<[string, object]>([
  ['has a member too many', { action: 'update_profile', salary: 1 }],
  ['changes the wishes beside another action', { action: 'edit_preferences', roles: ['Pilot'] }],
  ['holds a blank wish', { action: 'update_profile', preferences: ' ' }],
  ['confirms what nobody asked', { action: 'confirm' }],
  ['times a search that is not on a schedule', { action: 'search', scheduleOptions: { time: '09:00' } }],
])('does nothing with a reading of the message that %s', async (_name, turn) => {
  const { ask, understand, stage } = await openConversation();
  await ask();
  const before = stage();
  understand(turn);
  expect((await ask({ message: 'Hm' })).assistantMessage).toBe(
    copy.interpretationUnavailable.replace(' {{assistance}}', ''),
  );
  expect(stage()).toBe(before);
});

test('refuses what does not belong to the stage, and asks for a résumé that is not there', async () => {
  const { ask, stage } = await openConversation();
  await ask();
  expect((await ask({ choice: 'confirm' })).assistantMessage).toContain('What would you like to do next?');
  expect((await ask({ choice: 'use_resume' })).assistantMessage).toBe(copy.chooseBackground);
  expect(stage()).toBe('background');
});

test('a turn after a failed or interrupted one goes on where the conversation stood', async () => {
  const { ask } = await openConversation();
  const { jobSearchState: state } = (await ask({ message: '' })).execution;
  const inputs = { roles: ['Designer'], experience: 'Designed shops.' };
  const failed = { stage: 'retry', inputs, retryRequest: { state, message: 'Hello' } } as const;
  expect((await ask({ state: failed, choice: 'search' })).status).toBe('completed');
  expect((await ask({ state: { stage: 'searching', inputs }, choice: 'search' })).status).toBe('completed');
});

test.each([
  ['application/x-ndjson', { type: 'result', result: { ok: true } }, { type: 'error' }],
  ['text/html, application/x-ndjson', { type: 'result', result: { ok: true } }, { type: 'error' }],
  ['application/json', { ok: true }, { ok: false }],
])('answers who accepts %s', async (accept, expected, failure) => {
  const logs = (['info', 'error'] as const).map((kind) => vi.spyOn(console, kind).mockReturnValue());
  const chat = vi.fn<JobSearchRouteTools['chat']>(async (_body, { onProgress } = {}) => {
    onProgress?.({ phase: 'profile' });
    return { ok: true } as JobSearchChatReply;
  });
  const handle = createJobSearchRouteHandler({
    chat,
    requestPolicy: async () => {},
  } as unknown as JobSearchRouteTools);
  const onProgress = vi.fn();
  const call = () =>
    dispatchDesktopRequest(
      async (request, reply) => {
        await handle(request, reply).catch(() => reply.code(500).send({ ok: false }));
      },
      {
        method: 'POST',
        url: '/api/job-search/chat',
        headers: { accept },
        body: {},
        bridgeAuthorized: true,
        onProgress,
      },
    );
  expect((await call()).body).toEqual(expected);
  expect(onProgress).toHaveBeenCalledTimes(accept.includes('ndjson') ? 1 : 0);
  chat.mockRejectedValueOnce(new Error('Broken.'));
  expect((await call()).body).toMatchObject(failure);
  for (const log of logs) log.mockRestore();
});
