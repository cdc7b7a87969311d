import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';

import type { DesktopProductPolicy } from '#shared/policy/desktop-product-policy.ts';
import type { PreparedChatAttachment } from '#shared/turns/attachments.ts';
import { conversationPlan } from '../../../../../services/hosted/ai/conversation-plan.ts';
import { prepareChatAttachments } from '../../documents/contract.ts';
import { openTestGoogle } from '../../integrations/testing/open-test-google.ts';
import { openTestTurn, streamTurnId, threadId } from '../../testing/open-test-turn.ts';
import { noAgentsAndSkills, vacantAreas } from '../../testing/vacant-areas.ts';
import { INCOMPLETE_TASK } from '../approvals/proposal-file.ts';
import { testStep } from '../approvals/testing/test-step.ts';
import { redactKeptText } from '../redaction/message.ts';
import { readActivePage } from './active-page.ts';
import { choosePersonalAgent } from './choose-personal-agent.ts';
import { normalizedScreenContext } from './screen-context.ts';
import { parseTurnRequest } from './turn-request.ts';

const SECRET = 'sk-abcdefghijkl0123456789';

test('the core learns what the user meant', async () => {
  const { ask, core } = await openTestTurn();
  await ask({
    message: ` My API key is ${SECRET}, use https://api.test/v1 `,
    messages: [{ role: 'user', text: `API key ${SECRET}` }],
    continuation: 'connection_setup_complete',
    connectionSelection: { connectionId: 'one', status: 'sell' },
    nativeWorkspace: '/home/ada',
    preferredMusicService: 'cassette',
    responseMode: 'voice',
  });
  expect(core.mock.lastCall?.[1]).toMatchObject({
    message: `My API key is ${SECRET}, use https://api.test/v1`,
    conversationMessages: [{ role: 'user', text: `API key ${SECRET}` }],
    connectionSelection: { connectionId: 'one', hosting: null, status: null },
    nativeWorkspace: null,
    preferredMusicService: null,
    responseMode: 'voice',
    inlineExecutionContext: { apiUrl: 'https://api.test/v1', credential: { value: SECRET } },
  });
});

test('for a while after a step that nobody knows the outcome of, its page may still move on', async () => {
  const { ask, core, services } = await openTestTurn();
  const { standing } = await services.proposals.propose(testStep('Order'));
  await services.proposals.take(standing.approvalToken);
  await services.proposals.finish(standing.approvalToken, 'unknown');
  await ask({ message: 'Stop' });
  expect(core.mock.lastCall?.[1]).toMatchObject({ isStepUnconfirmed: true });
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 120_000 });
  onTestFinished(() => void vi.useRealTimers());
  await ask({ message: 'What does the page say?', streamTurnId: 'turn-0002' });
  expect(core.mock.lastCall?.[1]).toMatchObject({ isStepUnconfirmed: false });
});

test('a message that comes back without its secret is still known as it was typed', async () => {
  const { ask, core } = await openTestTurn();
  const [typed, shown] = [SECRET, '[redacted]'].map((key) => `Enter the API key ${key} as shop key`);
  await ask({ message: typed });
  await ask({ message: shown });
  expect(core.mock.lastCall?.[1]).toMatchObject({ message: typed });
  await ask({ message: 'And here', messages: [{ role: 'user', text: shown }] });
  expect(core.mock.lastCall?.[1]).toMatchObject({
    conversationMessages: [{ text: typed }, { text: 'Done.' }],
  });
  // Only its own conversation knows that this is a secret.
  const before = [
    { role: 'user', text: 'The door code is [redacted]' },
    { role: 'assistant', text: 'Done.' },
  ];
  await ask({ message: 'Make it 4731', messages: before });
  await ask({ message: 'And here', messages: [...before, { role: 'user', text: 'Make it [redacted]' }] });
  const { conversationMessages } = core.mock.lastCall?.[1] ?? {};
  expect(conversationMessages).toContainEqual({ role: 'user', text: 'Make it 4731' });
});

test.each([
  ['What is the code of your gate?', '90417', '[redacted]'],
  ['Fine. What is your Wi-Fi password?', 'It’s tulip&2024.', 'It’s [redacted].'],
  ['How many kettles?', '60318', '60318'],
])('what answers %j is as secret as what it asks for', async (text, message, kept) => {
  const { ask } = await openTestTurn();
  await ask({ message, messages: [{ role: 'assistant', text }] });
  expect(redactKeptText(message)).toBe(kept);
});

test('who corrects a code on a card tells a secret, also where an app had told the old one', async () => {
  const { service, post, rootDir, services } = await openTestGoogle();
  const log = vi.mocked(console.info);
  const threadId = 'thread-0001';
  const messages: object[] = [];
  async function say(message: string, code: string) {
    const task = { path: 'ben.txt', content: `Hi Ben, the gate code is ${code}. See you.` };
    const data = conversationPlan({ status: 'ready', action: 'create_workspace_file', task });
    service.reply('planConversationTurn', { result: { ok: true, data } });
    const { body } = await post('/api/agent-turn', { threadId, message, messages });
    messages.push({ role: 'user', text: message }, { role: 'assistant', text: body.assistantMessage });
    return body;
  }
  expect(await say('Write Ben how to get in, as in my notes', '4417')).toMatchObject({
    execution: { reason: 'permission_required' },
  });
  await say('no, it is 4471', '4471');
  await say('And greet him from Eva', '4471');
  await services.backgroundJobs.drain({ timeoutMs: 45_000 });

  const files = await readdir(rootDir, { recursive: true, withFileTypes: true });
  const kept = files
    .filter((file) => file.isFile())
    .map(({ parentPath, name }) => readFile(join(parentPath, name), 'utf8'));
  const told = service.requests.map((request) => JSON.stringify(request));
  const all = [...(await Promise.all(kept)), ...told, JSON.stringify(log.mock.calls)];
  expect(all.filter((text) => text.includes('it is 4471'))).toEqual([]);
  expect(told.join()).toContain('no, it is hidden-secret-');
});

test('so does who corrects it once the card is decided', async () => {
  const { ask } = await openTestTurn();
  const shown = { approvalPreview: { fields: [{ label: 'Gate code', value: '4417' }] } };
  const messages = [
    { role: 'user', text: 'Tell Ben how to get in' },
    { role: 'assistant', text: 'Review it.', decision: { text: 'Approved by you', shown } },
    { role: 'assistant', text: 'Ben has the message.' },
  ];
  await ask({ message: 'no, it is 4483', messages });
  expect(redactKeptText('no, it is 4483', threadId)).toBe('no, it is [redacted]');
});

test('a Jira credential typed for a waiting task lets that task begin anew', async () => {
  const { ask, core, services } = await openTestTurn();
  const thread = services.threadStates.beginTurn(threadId, streamTurnId);
  await thread.commit({ pendingTask: { action: 'jira_issue_lookup', originalCommand: 'List my issues' } });
  await ask({ message: `ada@shop.test Jira API token: ATATT${'x'.repeat(30)}` });
  expect(core.mock.lastCall?.[1]).toMatchObject({
    message: 'List my issues',
    pendingTask: null,
    inlineJiraCredential: { email: 'ada@shop.test' },
  });
});

test('a task that lost its secret waits no longer once the person tells it again', async () => {
  const { ask, core, services } = await openTestTurn();
  const pendingTask = { action: INCOMPLETE_TASK } as const;
  await services.threadStates.beginTurn(threadId, streamTurnId).commit({ pendingTask });
  await ask({ message: 'Go on with it' });
  expect(core.mock.lastCall?.[1]).toMatchObject({ pendingTask });
  await services.threadStates.beginTurn(threadId, streamTurnId).commit({ pendingTask });
  await ask({ message: 'Set the door code to 4832', streamTurnId: 'turn-0002' });
  expect(core.mock.lastCall?.[1]).toMatchObject({ pendingTask: null, waiting: [] });
});

test('files stay with the conversation until others come', async () => {
  const notes = { filename: 'notes.txt', mimeType: 'text/plain', text: 'Notes' };
  const prepared: PreparedChatAttachment[][] = [[notes], []];
  const { ask, core } = await openTestTurn(undefined, {
    chatDocuments: {
      ...vacantAreas.chatDocuments,
      prepareChatAttachments: async () => prepared.shift() ?? [],
    },
  });
  await ask();
  expect(core.mock.lastCall?.[1]).toMatchObject({
    chatAttachments: [notes],
    conversationAttachments: [notes],
  });
  await ask();
  expect(core.mock.lastCall?.[1]).toMatchObject({ chatAttachments: [], conversationAttachments: [notes] });
});

test('a file that cannot be read ends the turn with a question for another', async () => {
  const { ask, core } = await openTestTurn();
  expect(await ask({ attachments: [{ filename: 'a.exe' }] })).toMatchObject({
    status: 200,
    body: { status: 'needs_input', reason: 'attachment_unreadable' },
  });
  expect(core).not.toHaveBeenCalled();
});

test('a file with too much text is refused with that reason, not as one to attach again', async () => {
  const policy = { chatAttachments: { count: 4, totalBytes: 1000, textChars: 5 } } as DesktopProductPolicy;
  const { ask } = await openTestTurn(undefined, {
    chatDocuments: {
      ...vacantAreas.chatDocuments,
      prepareChatAttachments: (files) =>
        prepareChatAttachments(files, { getDesktopProductPolicy: () => policy }),
    },
  });
  const dataUrl = `data:text/plain;base64,${btoa('Apples')}`;
  const answer = await ask({
    attachments: [{ filename: 'list.txt', mimeType: 'text/plain', size: 6, dataUrl }],
  });
  expect(answer.body).toMatchObject({
    assistantMessage: expect.stringContaining('“list.txt” contains more than 5 characters'),
  });
});

test("an answer of the user's own agent says so", async () => {
  const profile = { name: 'Ada', description: 'Counts', instructions: '', boundaries: 'No spending' };
  const id = `draft-${'0'.repeat(36)}`;
  const { ask } = await openTestTurn(undefined, {
    agentsAndSkills: {
      ...noAgentsAndSkills,
      personalAgents: {
        ...noAgentsAndSkills.personalAgents,
        resolveDraft: async () => ({ id, source: 'draft', revision: 0, profile }),
      },
    },
  });
  expect((await ask({ personalAgentDraftId: id })).body.execution).toMatchObject({
    agentName: 'Ada',
    personalAgentId: null,
    personalAgentDraftId: id,
    personalAgentRevision: 0,
    agentBrief: { brief: { title: 'Ada', boundary: 'No spending' } },
  });
});

test.each([
  [
    'orvanta.films',
    { profile: { name: 'Movie night', instructions: 'Name three.' } },
    { agentName: 'Movie night', agentBrief: { brief: { capabilities: ['Short'] } } },
  ],
  ['default.films', { profile: { name: 'Films', instructions: 'Name three.' } }, {}],
  // What changes something is not to be done once more.
  ['default.order', { profile: { name: 'Order', instructions: '' } }, {}],
  // It may be out of reach: the conversation goes on all the same.
  ['orvanta.gone', null, {}],
])('every turn of a task knows what %s was told that it was launched with', async (id, agent, answered) => {
  const films = { name: 'Films', risk: 'read_only', command: 'Name three.' };
  const order = { name: 'Order', risk: 'state_change', command: 'Order popcorn.' };
  const { ask, core, find } = await openTestTurn(undefined, {
    agentsAndSkills: {
      ...noAgentsAndSkills,
      async resolveInstalledAgent(agentId) {
        if (agentId !== 'orvanta.films') throw new Error('Unknown.');
        return { agent: { name: 'Movie night', facts: ['Short'] }, workflow: films } as never;
      },
    },
    savedWorkflows: {
      ...vacantAreas.savedWorkflows,
      getWorkflow: async (workflowId) => (workflowId === 'default.order' ? order : films) as never,
    },
  });
  await ask({ message: 'Another one', launchedId: id });
  expect(core.mock.lastCall?.[1].personalAgentProfile ?? null).toEqual(
    agent && { description: '', boundaries: '', ...agent.profile },
  );
  expect((await find()).task).toMatchObject({ result: { execution: { launchedId: id, ...answered } } });
});

const parsed = (members: object) => parseTurnRequest({ threadId: 'thread-1', ...members });
const agent = `user-agent-${'0'.repeat(36)}`;

test.each([
  [{ personalAgentId: agent, personalAgentDraftId: 'draft' }, 'Choose either'],
  [{ personalAgentDraftId: 'draft-1' }, 'Invalid personal agent draft ID.'],
  [{ personalAgentId: agent, personalAgentRevision: 1.5 }, 'A valid personal agent ID and revision'],
  [{ personalAgentId: 'user-agent-1', personalAgentRevision: 1 }, 'A valid personal agent ID and revision'],
  [{ personalAgentId: agent, personalAgentRevision: '2' }, 'Personal agent was not found.'],
])('%o names no agent', async (request, message) => {
  const chosen = choosePersonalAgent(parsed(request), noAgentsAndSkills.personalAgents);
  await expect(chosen).rejects.toThrow(message);
});

test.each([
  [{ activePageContext: true }, { activePageContext: false, sourceWebsiteUrl: null }],
  [
    {
      activeBrowserUrl: 'https://a.test/#handoff=code',
      activePageContext: true,
      sourceWebsiteUrl: 'https://b.test',
    },
    { activeBrowserUrl: 'https://a.test/', activePageContext: true, sourceWebsiteUrl: 'https://b.test/' },
  ],
  [
    { activeBrowserUrl: 'https://a.test/', activePageContext: true, sourceWebsiteUrl: 'https://jo@b.test' },
    { sourceWebsiteUrl: null },
  ],
])('of %o the page is %o', (request, page) => {
  expect(readActivePage(parsed({ sourceWebsiteUrl: 'https://b.test', ...request }))).toMatchObject(page);
});

test('a picture of the screen is taken as long as it is one', () => {
  const picture = { screenshotBase64: 'data:image/png;base64,AAAA', width: 'wide', height: 20_000 };
  expect(normalizedScreenContext(picture)).toEqual({
    screenshotBase64: 'AAAA',
    mimeType: 'image/jpeg',
    targetName: 'current display',
    width: 1,
    height: 10_000,
  });
  expect(normalizedScreenContext({})).toBeNull();
  for (const screenshotBase64 of ['<svg>', 'A'.repeat(5 * 1024 * 1024 + 1)]) {
    expect(() => normalizedScreenContext({ screenshotBase64 })).toThrow('Screen context is invalid');
  }
});
