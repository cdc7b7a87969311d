import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';

import { markSecrets } from '#common/storage/told-secrets.ts';
import type { AgentCatalogEntry } from '#shared/catalog/agent-catalog.ts';
import { listOf, membersOf } from '#shared/checks.ts';
import type { AgentListing, PersonalAgentDraft, ResolvedAgent, SavedAgent } from '#shared/skills/contract.ts';
import { validateSkillManifest } from '#shared/skills/skill-manifest.ts';
import { conversationPlan } from '../../../../../services/hosted/ai/conversation-plan.ts';
import { agents, workflows } from '../../../../../services/hosted/skills/catalogs.ts';
import { nativeSkills } from '../../../../../services/hosted/skills/skills.ts';
import { openTestRuntime } from '../../testing/open-test-runtime.ts';
import { launchOf } from './marketplace.ts';

const profile = {
  name: 'Tutor',
  description: 'Practises Spanish.',
  instructions: 'Answer in simple Spanish.',
  boundaries: 'No grades.',
  starters: ['Hola'],
};

async function openAgents() {
  const runtime = await openTestRuntime();
  async function ask(path: string, body: object = {}) {
    const reply = await runtime.post(`/api/personal-agents/${path}`, body);
    if (reply.status !== 200) throw new Error(String(reply.body.error));
    return reply.body as { draft: PersonalAgentDraft; agent: SavedAgent; submission: { id: string } };
  }
  async function newDraft(agentId?: string) {
    const { draft } = await ask('draft', { agentId });
    await ask('draft/update', { draftId: draft.id, profile });
    return { draftId: draft.id };
  }
  return { ...runtime, ask, newDraft, list: async () => (await runtime.get('/api/personal-agents')).body };
}

test('every built-in agent and workflow is offered, and an installed agent runs, also from the stored catalog', async () => {
  const { get, post, service } = await openTestRuntime();
  const listing = async (query = '') => (await get(`/api/agents${query}`)).body as unknown as AgentListing;
  const first = await listing();
  expect(first.agents.map(({ id, unavailableReason }) => [id, unavailableReason])).toEqual(
    agents.map(({ id }) => [id, null]),
  );
  const library = JSON.stringify((await get('/api/workflows')).body);
  for (const { id } of workflows) expect(library).toContain(`"${id}"`);

  const id = 'orvanta.market_scout';
  expect(first.agents.find((agent) => agent.id === id)?.installation).toBeNull();
  expect((await post('/api/agents/install', { id, url: 'x' })).body.error).toMatch(/custom packages/);
  expect((await post('/api/agents/install', { id: 'orvanta.x' })).body.error).toMatch(/trusted catalog/);
  const { installation } = (await post('/api/agents/install', { id })).body;

  service.interfere('/agents/v1/catalog', { lost: true, times: 9 });
  const offline = await listing('?refresh=1');
  expect(offline.source).toBe('offline_cache');
  expect(offline.agents.find((agent) => agent.id === id)?.installation).toEqual(installation);

  const { workflow } = (await post('/api/agents/resolve', { id })).body as unknown as ResolvedAgent;
  const data = { reportMarkdown: 'Acme leads.', sources: [] };
  service.reply('generateMarketIntelligenceReportWithAI', { result: { ok: true, data } });
  const launch = { id: workflow?.id, agentId: id, inputs: { website: 'https://acme.example' } };
  expect((await post('/api/workflows/run', { ...launch, agentRevision: 'old' })).body.error).toMatch(
    /changed/,
  );
  const { body } = await post('/api/workflows/run', { ...launch, agentRevision: workflow?.agentRevision });
  expect(body.run).toMatchObject({ status: 'completed', output: { report: data } });
});

test('an agent says why it cannot run, and takes its risk from the skills that are here', () => {
  const scout = agents.find(({ id }) => id === 'orvanta.market_scout')!;
  const using = (skillId: string) => ({
    workflow: { ...scout.workflow!, steps: [{ id: 'one', skillId, inputs: {} }] },
  });
  const launch = (change: Partial<AgentCatalogEntry>) =>
    launchOf({ ...scout, ...change }, nativeSkills.map(validateSkillManifest), {
      isSkillEnabledForRelease: ({ action }) => action !== 'send_email',
      isWorkflowEnabledForRelease: () => true,
    });
  const cases: [Partial<AgentCatalogEntry>, string][] = [
    [{ availability: 'coming_soon' }, 'Coming soon'],
    [{ requiredCapabilities: ['teleport.v1'] }, 'Requires a desktop update'],
    [{ interaction: 'job_search_chat' }, 'Unsupported agent interaction'],
    [{ interaction: 'cookie_controls' }, 'Unsupported agent interaction'],
    [{ secondaryActions: [{ id: 'a', label: 'A', kind: 'job_search_results' }] }, 'Unsupported agent action'],
    [using('nobody.knows'), 'Requires a desktop capability update'],
    [using('gmail.send'), 'Unavailable in this release'],
  ];
  expect(cases.map(([change]) => launch(change))).toEqual(cases.map(([, reason]) => reason));
  expect(launch(using('jira.issue.create'))).toMatchObject({
    workflow: { risk: 'state_change', steps: [{ risk: 'state_change' }] },
  });
});

test('a change that the Agent Builder was stopped at does not come into the draft', async () => {
  const { newDraft, post, list, service } = await openAgents();
  const { draftId } = await newDraft();
  const stop = new AbortController();
  service.reply('authorPersonalAgentWithAI', () => {
    stop.abort();
    return { result: { status: 'ready', message: 'Renamed.', profile: { name: 'Other' } } };
  });
  await post('/api/personal-agents/draft/turn', { draftId, message: 'Rename it' }, stop.signal);
  expect(service.requestsTo('/ai/operations/authorPersonalAgentWithAI')).toHaveLength(1);
  const messages = [{ text: 'Rename it' }, { text: 'Response stopped at your request.' }];
  expect(await list()).toMatchObject({ drafts: [{ profile, messages }] });
});

test('instructions that are pasted for the Agent Builder reach it whole, or are refused', async () => {
  const { ask, newDraft, service } = await openAgents();
  const { draftId } = await newDraft();
  service.reply('authorPersonalAgentWithAI', { result: { status: 'ready', message: 'Done.', profile: {} } });
  const message = 'Ask back. '.repeat(1600).trim();
  const { draft } = await ask('draft/turn', { draftId, message });
  const [request] = service.requestsTo('/ai/operations/authorPersonalAgentWithAI');
  expect(JSON.stringify(request)).toContain(message);
  expect(draft.messages[0]?.text).toBe(message);
  await expect(ask('draft/turn', { draftId, message: message.repeat(2) })).rejects.toThrow(/too long/);
});

test('the Agent Builder is not told a password that corrects another one', async () => {
  const { ask, newDraft, service } = await openAgents();
  const { draftId } = await newDraft();
  service.reply('authorPersonalAgentWithAI', { result: { status: 'ready', message: 'Done.', profile: {} } });
  await ask('draft/turn', { draftId, message: 'The wifi password is Linde-88' });
  // Only kept, as all messages are after a restart
  await ask('draft/turn', { draftId, message: 'No, it is Ulme-90', mode: 'preview' });
  await ask('draft/turn', { draftId, message: 'Sorry, it is Eibe-89' });
  await ask('draft/turn', { draftId, message: 'No, change it to sambuca' });
  const requests = service.requestsTo('/ai/operations/authorPersonalAgentWithAI');
  expect(requests).toHaveLength(3);
  expect(JSON.stringify(requests)).not.toMatch(/Linde|Ulme|Eibe|sambuca/);
});

test('a code that the Agent Builder writes into the instructions is in no file, and does not go to the account', async () => {
  const { ask, newDraft, rootDir, service } = await openAgents();
  const { draftId } = await newDraft();
  service.reply('authorPersonalAgentWithAI', {
    result: { status: 'ready', message: 'Done.', profile: { instructions: 'Tell guests: sauna 3344.' } },
  });
  await ask('draft/turn', { draftId, message: 'Also tell them the sauna code 3344' });
  const { agent } = await ask('save', { draftId });
  expect(agent.revisions).toMatchObject([{ profile: { instructions: 'Tell guests: sauna 3344.' } }]);
  expect(JSON.stringify(service.requests)).toContain('sauna [redacted].');
  expect(JSON.stringify(service.requests)).not.toContain('3344');
  const file = await readFile(join(rootDir, 'data', 'personal-agents.json'), 'utf8');
  expect(file).toMatch(/sauna \[redacted:/);
  // Whoever writes the file after a restart knows only what it had.
  const known = { '0123456789abcdef': '3344' };
  expect(markSecrets('sauna 3344', 'words', known).marked).toBe('sauna [redacted:0123456789abcdef]');
});

test('what the person types while the Agent Builder writes, and what that was told, both hold', async () => {
  const { ask, newDraft, service } = await openAgents();
  const { draftId } = await newDraft();
  const told = { ...profile, name: 'Coach', instructions: `${profile.instructions} Never use slang.` };
  const asked = Promise.withResolvers<void>();
  const written = Promise.withResolvers<{ result: object }>();
  service.reply('authorPersonalAgentWithAI', () => {
    asked.resolve();
    return written.promise;
  });
  const turn = ask('draft/turn', { draftId, message: 'No slang' });
  await asked.promise;
  const type = async (instructions: string, shown: string) =>
    (await ask('draft/update', { draftId, profile: { instructions }, shown: { instructions: shown } })).draft;
  const typed = `${profile.instructions} Be kind.`;
  await type(typed, profile.instructions);
  await ask('draft/update', { draftId, profile: { name: 'Ada' }, shown: { name: profile.name } });
  written.resolve({ result: { status: 'ready', message: 'No slang any more.', profile: told } });
  const both = { name: 'Ada', instructions: `${typed} Never use slang.` };
  expect(await turn).toMatchObject({ draft: { profile: both } });
  // The field still shows what was typed there alone.
  expect(await type(`${typed} Be brief.`, typed)).toMatchObject({
    profile: { instructions: `${typed} Be brief. Never use slang.` },
  });
});

test('an agent is built, published, installed from the community, answers a turn and is removed', async () => {
  const { ask, list, post, service } = await openAgents();
  const draftId = (await ask('draft')).draft.id;
  await expect(ask('save', { draftId })).rejects.toThrow('Complete the name');
  const proposal = { ...profile, starters: ['a', 'a', ' ', 'b', 'c', 'd', 'e'] };
  service.reply('authorPersonalAgentWithAI', {
    result: { status: 'ready', message: 'Done.', profile: proposal },
  });
  expect(await ask('draft/turn', { draftId, message: 'A tutor' })).toMatchObject({
    status: 'ready',
    draft: {
      profile: { starters: ['a', 'b', 'c', 'd'] },
      messages: [{ text: 'A tutor' }, { text: 'Done.' }],
    },
  });
  const agentId = (await ask('save', { draftId })).agent.id;
  await expect(ask('submit', { agentId, publishConsent: 'true' })).rejects.toThrow('consent is required');
  const { submission } = await ask('submit', { agentId, publishConsent: true });
  await expect(ask('admin-test', { id: submission.id, checksum: 'other' })).rejects.toThrow(
    'configuration changed',
  );

  service.areas.skills.reviewAgent(submission.id, 'approved');
  const listed = await list();
  expect(listed).toMatchObject({ agents: [{ submission: { status: 'approved', revision: 1 } }], drafts: [] });
  const entry = { id: membersOf(listOf(listed.community)[0]).id };
  const { agent } = await ask('community/install', entry);
  expect((await ask('community/install', entry)).agent).toEqual(agent);

  const plan = conversationPlan({ status: 'ready', action: 'get_current_time' });
  service.reply('planConversationTurn', { result: { ok: true, data: plan } });
  const turn = { message: 'Hi', threadId: 'thread-01', personalAgentId: agent.id, personalAgentRevision: 1 };
  expect((await post('/api/agent-turn', turn)).body.execution).toMatchObject({ agentName: 'Tutor' });
  expect(JSON.stringify(service.requestsTo('/ai/operations/planConversationTurn'))).toContain(
    profile.instructions,
  );

  // The account never had the community's agent; the user's own must leave the account first.
  for (const { id } of [agent, { id: agentId }])
    service.interfere(`/agents/v1/configurations/${id}`, { lost: true });
  await ask('delete', { agentId: agent.id });
  await expect(ask('delete', { agentId })).rejects.toThrow();
  expect((await list()).agents).toMatchObject([{ id: agentId }]);
  await ask('delete', { agentId });
  expect((await list()).agents).toEqual([]);
});

test('a preview goes on with the agent that was saved from it, and says when that is gone', async () => {
  const { ask, newDraft, post, service } = await openAgents();
  const { draftId } = await newDraft();
  const { id } = (await ask('save', { draftId })).agent;
  const plan = conversationPlan({ status: 'ready', action: 'get_current_time' });
  service.reply('planConversationTurn', { result: { ok: true, data: plan } });
  const turn = { message: 'Hi', threadId: 'thread-01', personalAgentDraftId: draftId };
  const named = { personalAgentId: id, personalAgentDraftId: null, personalAgentRevision: 1 };
  expect((await post('/api/agent-turn', turn)).body.execution).toMatchObject(named);
  await ask('delete', { agentId: id });
  expect((await post('/api/agent-turn', turn)).body.assistantMessage).toContain('This agent was deleted');
});

test('a password in instructions stays there, but in no file of the agents, and leaves with none of them', async () => {
  const { ask, newDraft, list, restart, rootDir, service } = await openAgents();
  const fileOf = (name: string) => join(rootDir, 'data', `personal-${name}.json`);
  const wifi = 'The wifi password is Guest-Lilac44.';
  const draft = await newDraft();
  // As an earlier version left it.
  const written = await readFile(fileOf('agent-drafts'), 'utf8');
  await writeFile(fileOf('agent-drafts'), written.replace('Answer in simple Spanish.', wifi));
  expect(await list()).toMatchObject({ drafts: [{ profile: { instructions: wifi } }] });

  await ask('draft/update', { ...draft, profile: { name: 'Host' } });
  expect(await readFile(fileOf('agent-drafts'), 'utf8')).toMatch(/password is \[redacted:/);
  restart();
  expect(await list()).toMatchObject({ drafts: [{ profile: { instructions: wifi } }] });
  const { agent } = await ask('save', draft);
  restart();
  expect(await list()).toMatchObject({ agents: [{ revisions: [{ profile: { instructions: wifi } }] }] });
  expect(await readFile(fileOf('agents'), 'utf8')).not.toContain('Lilac44');
  await ask('submit', { agentId: agent.id, publishConsent: true });
  expect(JSON.stringify(service.requests)).toContain('The wifi password is [redacted].');
  expect(JSON.stringify(service.requests)).not.toContain('Lilac44');

  // The tests' runtime has no protected storage but this file.
  const sealed = join(rootDir, 'data', 'credentials.local.json');
  expect(await readFile(sealed, 'utf8')).toContain('Lilac44');
  await ask('delete', { agentId: agent.id });
  expect(await readFile(sealed, 'utf8')).not.toContain('Lilac44');
});

test('no save loses an edit or a revision', async () => {
  const { ask, newDraft, list, service, rootDir } = await openAgents();
  const draft = await newDraft();
  const path = '/agents/v1/configurations';
  service.interfere(path, { lost: true });
  await expect(ask('save', draft)).rejects.toThrow('Your draft is kept on this device');
  expect(await list()).toMatchObject({ agents: [], drafts: [{ id: draft.draftId }] });
  const draftsFile = join(rootDir, 'data', 'personal-agent-drafts.json');
  const unsaved = await readFile(draftsFile);

  const account = Promise.withResolvers<void>();
  service.interfere(path, { after: account.promise });
  const saving = ask('save', draft);
  await vi.waitFor(() => expect(service.requestsTo(path)).toHaveLength(2));
  await ask('draft/update', { ...draft, profile: { name: 'Typed meanwhile' } });
  account.resolve();
  const { id } = (await saving).agent;
  await ask('save', draft);

  // As if the draft could not be removed after its first save.
  const rival = await newDraft(id);
  expect((await ask('draft', { agentId: id })).draft.id).toBe(rival.draftId);
  const withRival = JSON.parse(await readFile(draftsFile, 'utf8'));
  withRival.drafts.push(...JSON.parse(unsaved.toString()).drafts);
  await writeFile(draftsFile, JSON.stringify(withRival));
  const { revisions } = (await ask('save', draft)).agent;
  expect(revisions.map((one) => one.profile.name)).toEqual(['Tutor', 'Typed meanwhile', 'Tutor']);
  await expect(ask('save', rival)).rejects.toThrow('changed while you were editing');
});
