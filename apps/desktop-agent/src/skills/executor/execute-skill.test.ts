/*
 * Runs skills of the service's own list through the executor, with a test runtime in place of the
 * hosted service and a mock in place of known browser actions. `openExecutor` sets this up anew
 * for each test and returns `run`, which builds one call with a fixed route and a chosen approval.
 * The tests then look at the result's reason, message and output, and at what reached the mock or
 * the service. Replies are queued before the run that uses them, so their order is part of each
 * test.
 */
import { expect, test, vi } from 'vitest';

import type { JsonRecord } from '#shared/checks.ts';
import type { CalendarMeeting } from '#shared/integrations/calendar.ts';
import { validateSkillManifest } from '#shared/skills/skill-manifest.ts';
import type { WorkflowRun } from '#shared/workflows/contract.ts';
import { nativeSkills } from '../../../../../services/hosted/skills/skills.ts';
import { createBriefSteps } from '../../meetings/brief-steps.ts';
import type { SkillRouteResolution } from '../../planner/skills/skill-route.ts';
import { createFakeBrowser } from '../../testing/fake-browser.ts';
import { openTestRuntime } from '../../testing/open-test-runtime.ts';
import { executeRegisteredSkill, type SkillExecutorTools } from './execute-skill.ts';

async function openExecutor() {
  const { services, service } = await openTestRuntime();
  await services.hostedServices.requestAccess();
  const runKnownAction = vi.fn<SkillExecutorTools['agentTurnCore']['runKnownAction']>(async () => ({
    ok: true,
  }));
  const browserRuntime = await createFakeBrowser({
    id: 'tab',
    url: 'https://blog.example/',
  }).areas.browser.getRuntime();

  // `given` is spread last, so a test can replace any tool as well as choose the route or approve
  // the step. Without it a skill runs unapproved on the "api" route.
  function run(
    id: string,
    inputs: JsonRecord = {},
    given: Partial<SkillExecutorTools> & { route?: string; approved?: boolean } = {},
  ) {
    // The message only matters where a test picks a route that cannot be used yet.
    const route = { route: given.route ?? 'api', message: 'Connect it first.' } as SkillRouteResolution;
    const tools = {
      ...services,
      agentTurnCore: { runKnownAction },
      // Skips the planner's choice of a route, so the test alone decides it.
      resolveSkillRoute: async () => route,
      redirectUrl: '',
    };
    return executeRegisteredSkill(
      { ...tools, ...given },
      {
        skill: validateSkillManifest(nativeSkills.find((skill) => skill.id === id)),
        inputs,
        browserRuntime,
        step: { id: 'step', skillId: id, inputs },
        run: { approvedStepIds: given.approved ? ['step'] : [] } as unknown as WorkflowRun,
        browser: {
          preferredBrowserPage: null,
          // The locks just run the work, as nothing else competes for the fake page.
          withBrowserPageLock: (_page, work) => work(),
          withBrowserProfileLock: (work) => work(),
        },
      },
    );
  }
  return { service, services, run, runKnownAction };
}

test('no action runs without the user’s approval, a route and a reviewed executor', async () => {
  const { run, runKnownAction, services } = await openExecutor();
  // A claim of approval among the inputs must not count: only the step's id in `approvedStepIds`
  // does.
  const claim = { approvedStateChange: true };
  const releasePolicy = { ...services.releasePolicy, isSkillEnabledForRelease: () => false };
  // Each call fails for another reason: no approval, approved but not released, a provider that is
  // not set up, and a route on which this skill has no executor.
  expect([
    await run('gmail.send', claim),
    await run('gmail.send', {}, { approved: true, releasePolicy }),
    await run('jira.projects.list', {}, { route: 'setup_required' }),
    await run('chartmogul.revenue.current-month'),
  ]).toMatchObject([
    { reason: 'approval_required', needsUserInput: true },
    { reason: 'not_available_in_this_release' },
    { reason: 'integration_setup_required', integration: 'jira', message: 'Connect it first.' },
    { reason: 'unsupported_route', route: 'api' },
  ]);
  expect(runKnownAction).not.toHaveBeenCalled();

  // The approved step reaches the action with `approvedStateChange` true, though its inputs never
  // said so. The read-only skill claims approval in its inputs and still arrives with false.
  await run('gmail.send', { subject: 'Hi' }, { approved: true });
  await run('chartmogul.revenue.current-month', claim, { route: 'browser' });
  expect(runKnownAction.mock.calls.map(([, , parameters]) => parameters)).toMatchObject([
    { action: 'send_email', subject: 'Hi', approvedStateChange: true },
    { url_or_query: 'https://app.chartmogul.com/', approvedStateChange: false, enforcedRisk: 'read_only' },
  ]);
});

test('each skill of the service is carried out on a route that it names', async () => {
  const { run, services } = await openExecutor();
  // Any AI operation answers with a refusal, and each skill is released and approved. What is left
  // to fail for lack of a route is then the executor itself.
  const given = {
    ai: new Proxy({} as typeof services.ai, { get: () => async () => ({ ok: false }) }),
    releasePolicy: { ...services.releasePolicy, isSkillEnabledForRelease: () => true },
    approved: true,
  };
  // Collected rather than checked one by one, so a failure names all the skills concerned.
  const refused: unknown[] = [];
  for (const manifest of nativeSkills) {
    const { id, executionPreference: routes } = validateSkillManifest(manifest);
    // Takes "api" where the manifest names it, else its first preference.
    const { reason } = await run(id, {}, { ...given, route: routes.includes('api') ? 'api' : routes[0] });
    if (reason === 'unsupported_route' || reason === 'mcp_route_unavailable') refused.push(id);
  }
  expect(refused).toEqual([]);
});

test('projects are found wherever a connected app has put them', async () => {
  const { run } = await openExecutor();
  // The first entry has an empty list, and the real one lies a level deeper in the second. An
  // entry may be an object, shown as "Web (WEB)", or a bare name, shown as "Ops".
  const execution = {
    ok: true,
    output: [{ projects: [] }, { site: { projects: [{ name: 'Web', key: 'WEB' }, 'Ops'] } }],
  };
  const resolveConnectedProviderTurn = async () => ({ ok: true, status: 'completed' as const, execution });
  const listed = await run(
    'jira.projects.list',
    {},
    { route: 'mcp', connectedProviders: { resolveConnectedProviderTurn } },
  );
  expect(listed).toMatchObject({ route: 'mcp', message: '- Web (WEB)\n- Ops' });
});

test('research names its secure sources, and says so when the AI refuses', async () => {
  const { run, service } = await openExecutor();
  // Of the two sources only the https one may appear in the message.
  const results = [
    { name: 'Acme', summary: 'Since 1999.', sourceUrls: ['http://a.example', 'https://b.example'] },
  ];
  const data = { results, unresolved: [{ subject: 'Bolt' }] };
  // The replies are used in turn: the first run succeeds and the second is refused.
  service.reply(
    'researchPublicEntitiesWithAI',
    { result: { ok: true, data } },
    { result: { ok: false, error: 'No model.' } },
  );
  expect((await run('orvan.research.public-entities', { target: 'Age' })).message).toBe(
    '## Public research results\n\nFound 1 sourced result.\n\n### Acme\nSince 1999.\nSource: https://b.example\n\nUnresolved: Bolt (No reason provided)',
  );
  expect(await run('orvan.research.public-entities')).toMatchObject({
    reason: 'ai_setup_required',
    message: 'No model.',
  });
});

test('an automation goes on with the meetings of a day, as the skill promises', async () => {
  const { run, runKnownAction } = await openExecutor();
  const meetings = [{ title: 'Review' }] as CalendarMeeting[];
  // The action's own output holds only a text. The exact match below demands that the meetings
  // take its place, so that a later step gets data to work with.
  runKnownAction.mockResolvedValue({ ok: true, meetings, output: { message: '10:00 Review' } });
  expect((await run('google.calendar.meetings')).output).toEqual({ meetings });
});

test('a brief is for the next meeting with outsiders, whose addresses stay here', async () => {
  const { run, runKnownAction, service, services } = await openExecutor();
  // The account is at corp.example, so the first two are insiders and only the third is an
  // outsider.
  const attendees = ['me@corp.example', 'boss@corp.example', 'ada.byron@acme.example'];
  const day = (...meetings: object[]) => ({
    ok: true,
    accounts: ['me@corp.example'],
    meetings: meetings as CalendarMeeting[],
  });
  // The first day has nothing to brief: one meeting ended in 2000, and the other has only insiders
  // and a room. The search must therefore go on to the second answer, which holds the renewal.
  runKnownAction
    .mockResolvedValueOnce(
      day(
        { title: 'Over', attendees, endAt: '2000-01-01' },
        { attendees: [...attendees.slice(0, 2), 'room5@resource.calendar.google.com'] },
      ),
    )
    .mockResolvedValueOnce(
      day({ title: 'Renewal', startAt: '2027-01-02', attendees, organizer: attendees[2] }),
    );
  const steps = createBriefSteps(() => ({
    ...services,
    agentTurnCore: { ...services.agentTurnCore, runKnownAction },
  }));
  const { output } = await steps.get_external_calendar_meeting!({
    action: 'get_external_calendar_meeting',
    parameters: {},
    browserRuntime: null,
    turn: {},
  });
  // The name is derived from the address: "ada.byron" becomes "Ada Byron".
  expect(output).toMatchObject({ meeting: { title: 'Renewal' }, externalAttendees: [{ name: 'Ada Byron' }] });

  service.reply('researchMeetingParticipantsWithAI', {
    result: { ok: true, data: { people: [{}], companies: [] } },
  });
  const research = await run('orvan.meeting.research', output as JsonRecord);
  expect(research.message).toBe('Found something about 1 attendee and 0 companies.');
  // Looks at the request as it was sent: the company's domain is in it, but no address of the
  // outsider.
  const sent = JSON.stringify(service.requestsTo('/ai/operations/researchMeetingParticipantsWithAI'));
  expect(sent).toContain('"companyDomain":"acme.example"');
  expect(sent).not.toContain('@acme');

  // The brackets in the title must not break the markdown link, and the source without https must
  // not be listed.
  const sources = [{ title: '[News]', url: 'https://n.example' }, { url: 'http://plain.example' }];
  // The AI's title has to give way to the calendar's "Renewal", while its location fills in what
  // the calendar lacks. The blank commitment must leave no section behind.
  const data = {
    title: 'Some other meeting',
    location: 'Oslo',
    suggestedAgenda: ['Price'],
    openCommitments: [' '],
    sources,
  };
  service.reply('composeMeetingBriefWithAI', { result: { ok: true, data } });
  // The pattern is anchored at both ends, so an extra section would fail it. The start of
  // 2027-01-02 is shown as "Saturday, January 2".
  expect((await run('orvan.meeting.brief', output as JsonRecord)).message).toMatch(
    /^Meeting brief ready\.\n\n## .*Renewal\n\nSaturday, January 2 · Oslo\n\n### .*\n1\. Price\n\n### .*\n- \[News\]\(https:\/\/n\.example\)$/,
  );
});

test('posts are made of the captured article, and do without a picture that fails', async () => {
  const { run, service, services } = await openExecutor();
  // The empty hashtag is there to be dropped: the message shows only "#tea".
  const post = (angle: string) => ({
    angle,
    text: 'Tea!',
    hashtags: ['#tea', ''],
    visual: { required: true, prompt: angle },
  });
  const data = { sections: [{ id: 'x', label: 'X#', posts: [post('Speed'), post('Price')] }] };
  // Plans a picture for both posts of the only section, at places 0 and 1.
  const imagePlan = [0, 1].map((postIndex) => ({ sectionIndex: 0, postIndex }));
  service.reply('repurposeSocialContentWithAI', { result: { ok: true, data, imagePlan } });
  // The first capture fails and the later ones succeed, which gives the two runs below.
  const capturePageContentAtUrl = vi
    .fn()
    .mockResolvedValueOnce({ ok: false, message: 'Gone.' })
    .mockResolvedValue({ ok: true });
  const tools: Partial<SkillExecutorTools> = {
    browserWork: { capturePageContentAtUrl } as unknown as SkillExecutorTools['browserWork'],
    ai: {
      ...services.ai,
      // Only the picture for "Speed" succeeds; the one for "Price" is rejected.
      generateImageWithAI: async ({ prompt }) =>
        prompt === 'Speed' ? { ok: true, imageBase64: 'AA' } : Promise.reject(new Error()),
    },
  };
  const repurpose = () => run('orvan.social-content.repurpose', { blogPost: 'https://blog.example/' }, tools);
  // A failed capture is the result as it stands, without any drafts.
  expect(await repurpose()).toEqual({ ok: false, message: 'Gone.' });
  const { output, message } = await repurpose();
  expect(message).toContain('\n\n## X \n\n### 1. Speed\n\nTea!\n\n#tea\n\n### 2. Price');
  // Exactly one picture is in the output, as PNG because the reply named no type. "Price" is still
  // in the message without one.
  expect(JSON.stringify(output).match(/data:image[^"]*/g)).toEqual(['data:image/png;base64,AA']);
});
