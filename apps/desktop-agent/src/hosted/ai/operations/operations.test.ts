import { afterEach, expect, test, vi } from 'vitest';

import { openTestAI } from '../open-test-ai.ts';

afterEach(() => vi.restoreAllMocks());

async function openScripted(replies: Record<string, unknown> = {}) {
  const opened = await openTestAI();
  const { service, asked } = opened;
  for (const [operation, result] of Object.entries(replies)) {
    service.reply(operation as 'computerTurn', { result });
  }
  const factsOf = (operation: string) =>
    asked(operation).map(({ body }) => (body as { facts: Record<string, unknown> }).facts);
  return { ...opened, factsOf };
}

test('the planner learns what may be chosen, what is open and what is missing', async () => {
  const { ai, factsOf } = await openScripted({ planConversationTurn: { ok: true } });
  await ai.planConversationTurn({
    message: 'Pause it.',
    entrySurface: 'auto_browse',
    openTabs: [{ id: 1 }, { id: 2, active: true, url: 'https://dashboard.stripe.com/' }],
    pendingTask: {
      action: 'send_email',
      subject: 'Hi',
      providerSequence: { transcript: [1], toolCallCount: 1 },
    },
    currentPlayer: { service: 'spotify', playback: 'stopped' },
  });
  const [facts] = factsOf('planConversationTurn');
  expect(facts?.actionCatalog).toContainEqual({ contractVersion: 1, action: 'get_stripe_balance' });
  expect(facts?.actionCatalog).not.toContainEqual({ contractVersion: 1, action: 'generate_image' });
  expect(facts).toMatchObject({
    openTabs: [{ id: 2 }, { id: 1 }],
    savedApps: [],
    pendingTask: { providerSequence: { toolCallCount: 1, retainedResultCount: 1 } },
    schedulingContext: { currentDate: expect.stringMatching(/^\d{4}-\d\d-\d\d$/) },
  });
  expect(facts?.pendingMissingFields).toContain('body');
  expect(facts).not.toHaveProperty('currentPlayer');
});

test('what waits for its connection can be planned anew before there is one', async () => {
  const { ai, factsOf } = await openScripted({ planConversationTurn: { ok: true } });
  const action = 'get_jira_engineering_performance_report';
  await ai.planConversationTurn({
    message: 'Use project ABC instead.',
    pendingTask: { action, project: 'ORV' },
  });
  await ai.planConversationTurn({ message: 'How did engineering do?' });
  const mayPlan = factsOf('planConversationTurn').map(({ actionCatalog }) =>
    JSON.stringify(actionCatalog).includes(action),
  );
  expect(mayPlan).toEqual([true, false]);
});

test('what was done speaks for itself where it can', async () => {
  const { ai, factsOf } = await openScripted({
    answerBrowsingTime: { message: ' Two hours. ' },
    summarizeCompletedExecution: 'Summary',
  });
  const summarize = (execution: object, action?: string) =>
    ai.summarizeCompletedExecution({ message: 'Do it with password hunter2.', execution, action });
  expect(await summarize({ ok: true, verified: true, message: 'Sent.' })).toBe('Sent.');
  expect(await summarize({ ok: false, message: 'Broken.' })).toBe('');
  const day = '2027-01-01';
  const browsingTime = {
    range: 'today',
    from: day,
    to: day,
    trackingEnabled: true,
    totalMs: 1,
    previousTotalMs: 0,
    sites: [],
    siteCount: 0,
    spaces: [],
    days: [],
  };
  const browsing = { ok: true, action: 'get_browsing_time', extractedData: { browsingTime } };
  expect(await summarize(browsing)).toBe('Two hours.');

  const page = {
    ok: true,
    message: 'Done.',
    title: 'Song',
    url: 'https://a.example/',
    evidenceCache: { summary: 'S' },
  };
  expect(await summarize(page)).toBe('Summary');
  await summarize(page, 'pause_music');
  expect(factsOf('summarizeCompletedExecution')).toMatchObject([
    {
      message: 'Do it with password [redacted].',
      execution: { title: 'Song', url: 'https://a.example/', evidence: 'S', extractedData: null },
    },
    { execution: { title: '', url: '' } },
  ]);
});

test('evidence is only as good as its checks', async () => {
  const { ai, factsOf } = await openScripted({
    verifyTaskEvidenceWithAI: { ok: true, data: { satisfies_request: true, checks: [], reason: 'Fine.' } },
  });
  const evidenceCache = { extractedData: { transcript: [{ tool: 'read', result: 'x' }] } };
  const verdict = await ai.verifyTaskEvidenceWithAI({ answer: 'Yes.', evidenceCache, providerEvidence: {} });
  expect(verdict.data).toMatchObject({ satisfies_request: false });
  await ai.verifyTaskEvidenceWithAI({ answer: 'Yes.', evidenceCache, taskEvidence: { a: 1 } });
  const [projected, withTask] = factsOf('verifyTaskEvidenceWithAI');
  expect(projected).toMatchObject({
    providerEvidence: true,
    evidenceCache: { extractedData: { transcript: [{ resultRef: 'result-0', result: 'x' }] } },
  });
  expect(withTask).toEqual({ answer: 'Yes.', taskEvidence: { a: 1 }, providerEvidence: false });
});

test('without an answer to trust, the harmless one is given', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { ai, service } = await openTestAI();
  const failure = { status: 429, error: { message: 'Secret words.', retryAfterSeconds: 30 } };
  const operations = ['classifyFormWithAI', 'interpretVoiceApproval', 'rewriteWritingWithAI'] as const;
  for (const operation of operations) service.reply(operation, failure);
  service.reply(
    'classifyCookieRoles',
    { result: { ok: false, data: { a: 1 } } },
    { result: { ok: true, data: 1 } },
  );

  expect(await ai.classifyFormWithAI({ title: '', headings: [], fields: [] })).toMatchObject({ ok: false });
  expect(await ai.interpretVoiceApproval({ message: 'Yes', proposal: 'Pay' })).toEqual({
    decision: 'unclear',
    confidence: 0,
  });
  expect(await ai.rewriteWritingWithAI({ action: 'shorten', text: 'Long.' })).toEqual({
    ok: false,
    failure: { kind: 'quota', scope: 'service', retryAfterSeconds: 30 },
  });
  const roles = { site: 'a.example', names: ['sid'], traits: [] };
  expect(await ai.classifyCookieRoles(roles)).toBeNull();
  expect(await ai.classifyCookieRoles(roles)).toBe(1);
});

test('the service settles the details of an invitation, and nothing else', async () => {
  const { ai, service, factsOf } = await openScripted();
  const settled = { action: 'send_calendar_invite', startsAt: '2027-01-01 09:00', conflictPolicy: 'warn' };
  service.reply(
    'normalizeCalendarInvite',
    { result: { ok: true, task: settled } },
    { result: { ok: true, task: { ...settled, location: 'Elsewhere' } } },
  );
  const task = { action: 'send_calendar_invite', title: 'Talk', startsAt: 'tomorrow at nine', private: 'x' };
  expect(await ai.normalizeCalendarInviteWithBackend(task)).toEqual({ ...task, ...settled });
  expect(factsOf('normalizeCalendarInvite')[0]?.task).not.toHaveProperty('private');
  await expect(ai.normalizeCalendarInviteWithBackend(task)).rejects.toThrow(
    'Calendar invitation details are unavailable. Try again.',
  );

  service.reply('normalizeCalendarQuery', { result: { ok: true, query: { scope: 'next', dayOffset: 0 } } });
  expect(await ai.normalizeCalendarQueryWithBackend({ scope: 'day', dayOffset: 0 })).toEqual({
    scope: 'day',
    dayOffset: 0,
  });
  expect(factsOf('normalizeCalendarQuery')).toEqual([]);
  expect(await ai.normalizeCalendarQueryWithBackend({ dayOffset: null })).toEqual({
    scope: 'next',
    dayOffset: 0,
  });
});

test('a picture that cannot be shown costs nothing', async () => {
  const { ai, service, backgroundJobs } = await openScripted({
    imageOptions: { billingCapability: 'image_generation_large' },
    generateImageWithAI: { ok: true, imageBase64: 'AAAA', mimeType: 'image/png' },
  });
  await expect(ai.generateImageWithAI({ prompt: 'A cat' })).rejects.toThrow('an invalid image file');
  await backgroundJobs.drain({ timeoutMs: 45_000 });
  expect(service.billedTasks).toMatchObject([{ capability: 'image_generation_large', status: 'failed' }]);
  service.reply('imageOptions', { result: { billingCapability: 'free' } });
  await expect(ai.generateImageWithAI({ prompt: 'A cat' })).rejects.toThrow('Invalid image credit policy.');
});

test.each([
  ['bytes', Buffer.from('speech')],
  ['bytes that went through JSON', JSON.parse(JSON.stringify(new Uint8Array(Buffer.from('speech'))))],
  ['a data address', `data:audio/mp4;codecs=aac;base64,${Buffer.from('speech').toString('base64')}`],
])('speech is written down from %s', async (_, audio) => {
  const { ai, service } = await openTestAI();
  const heard: unknown[] = [];
  service.reply('voice.transcription', async ({ facts }) => {
    const { file } = facts as { file: File };
    heard.push(file.name, file.type, await file.text());
    return { result: ' Hello. ' };
  });
  expect(await ai.transcribeVoice({ audio, mimeType: 'audio/mp4' })).toBe(' Hello. ');
  expect(heard).toEqual(['orvan-voice.m4a', 'audio/mp4', 'speech']);
  await expect(ai.transcribeVoice({ audio: '' })).rejects.toThrow('No voice recording was received.');
});

test('the limits of the job-search agent must make sense', async () => {
  const { ai, service } = await openTestAI();
  const path = '/ai/runtime-policy';
  const policy = await ai.getRuntimePolicy({ agentId: 'orvanta.job_search' });
  const { jobSearch } = policy;
  expect(jobSearch?.rankingWeights).toHaveLength(3);
  expect(await ai.getRuntimePolicy()).not.toHaveProperty('jobSearch');
  for (const wrong of [{ rankingWeights: [0.5, 0.5, 0.1] }, { candidateLimit: 1 }, { sources: [] }]) {
    service.interfere(path, {
      reply: { status: 200, body: { ...policy, jobSearch: { ...jobSearch, ...wrong } } },
    });
    const asked = ai.getRuntimePolicy({ agentId: 'orvanta.job_search' });
    await expect(asked).rejects.toThrow('Invalid job runtime policy.');
  }
  service.interfere(path, { reply: { status: 500 } });
  await expect(ai.getRuntimePolicy()).rejects.toThrow('AI runtime policy is unavailable.');
});
