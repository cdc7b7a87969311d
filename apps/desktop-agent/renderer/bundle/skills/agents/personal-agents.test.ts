import { expect, test, vi } from 'vitest';
import type { PersonalAgentsPage } from '../../../contracts/skills/personal-agents.ts';
import { createCatalogLoader } from './agent-catalog.ts';
import { createPersonalAgents } from './personal-agents.ts';

const profile = { name: 'Tutor', description: 'd', instructions: 'i', boundaries: 'b', starters: ['Hola'] };
const agent = {
  id: 'user-agent-1',
  currentRevision: 2,
  revisions: [{ revision: 2, sourceDraftId: 'draft-old', profile }],
  submission: null,
  updatedAt: '',
};
const draft = { id: 'draft-1', agentId: null, profile, messages: [] };

vi.stubGlobal('window', new EventTarget());

/** The store with a runtime that answers each path as told; `hold` keeps an answer back until it is called. */
function openStore(answers: Record<string, unknown> = {}, confirms = true) {
  const known: Record<string, unknown> = {
    '/api/personal-agents': { agents: [agent], drafts: [draft], community: [] },
    '/api/account': { account: { verified: true, primaryEmail: 'me@example.test' } },
    ...answers,
  };
  const json = vi.fn(async (path: string, _options?: { body?: unknown }) => {
    const told = known[path];
    const answer = await (typeof told === 'function' ? told() : told);
    if (answer instanceof Error) throw answer;
    return answer;
  });
  const page = {
    api: { json },
    run: vi.fn(async () => null),
    confirmOrvanAction: vi.fn(async () => confirms),
    verifyPublisherIdentity: vi.fn(async () => {}),
    launchBuilder: vi.fn(async () => true),
    renderBuilder: vi.fn(),
    finishBuilder: vi.fn(),
  };
  const store = createPersonalAgents();
  store.configure(page as unknown as PersonalAgentsPage);
  const sent = (path: string) => json.mock.calls.filter(([to]) => to === path).map(([, how]) => how?.body);
  return { store, page, sent, known };
}

test('only what was typed in this window is written before a save', async () => {
  const written = { ...draft, updatedAt: '2', profile: { ...profile, name: 'Spanish tutor' } };
  const { store, page, sent } = openStore({
    '/api/personal-agents/draft/update': { draft: written },
    '/api/personal-agents/save': { agent },
  });
  await store.open({ ...draft, updatedAt: '1' } as never);
  store.update({ name: 'Spanish tutor' }, profile);
  await store.save();
  expect(sent('/api/personal-agents/draft/update')).toEqual([
    { draftId: 'draft-1', profile: { name: 'Spanish tutor' }, shown: { name: 'Tutor' } },
  ]);
  expect(page.finishBuilder).toHaveBeenCalledWith(expect.objectContaining({ agentName: 'Tutor' }));
  expect(store.snapshot()).toMatchObject({ activeDraft: null, busy: false, error: '' });
});

test.each([
  ['draft-1', { builder: { draft } }],
  ['draft-old', { saved: { agent } }],
  ['draft-none', { unavailable: {} }],
])('%s leads to what became of it', async (id, view) => {
  const { store, page } = openStore();
  await store.select(id);
  expect(page.renderBuilder).toHaveBeenLastCalledWith(expect.objectContaining(objectsContaining(view)));
});

function objectsContaining(view: object) {
  return Object.fromEntries(
    Object.entries(view).map(([name, value]) => [name, expect.objectContaining(value)]),
  );
}

test('a field shows what is typed until it is left, and then what was changed meanwhile, too', async () => {
  const written = ['i An AI', 'i Ana AI'];
  const withInstructions = (instructions = '') => ({
    ...draft,
    messages: [{ role: 'assistant', text: 'Added.' }],
    updatedAt: instructions,
    profile: { ...profile, instructions },
  });
  const { store, page, sent } = openStore({
    '/api/personal-agents/draft/update': () => ({ draft: withInstructions(written.shift()) }),
    '/api/personal-agents/draft/turn': { draft: withInstructions('i An AI') },
  });
  const shown = () => store.snapshot().activeDraft?.profile.instructions;
  await store.open({ ...draft, updatedAt: '' } as never);
  store.update({ instructions: 'i An' }, profile);
  await store.turn('Add AI');
  store.update({ instructions: 'i Ana' }, { instructions: 'i An' });
  expect(shown()).toBe('i Ana');
  expect(page.renderBuilder).toHaveBeenLastCalledWith({
    builder: expect.objectContaining({ changedMeanwhile: ['instructions'] }),
  });
  store.leave();
  await vi.waitFor(() => expect(shown()).toBe('i Ana AI'));
  expect(sent('/api/personal-agents/draft/update')).toMatchObject([
    { profile: { instructions: 'i An' }, shown: { instructions: 'i' } },
    { profile: { instructions: 'i Ana' }, shown: { instructions: 'i An' } },
  ]);
});

test('a field that was changed meanwhile is saved only once the person sees both', async () => {
  const withPromise = (description: string, updatedAt: string) => ({
    ...draft,
    updatedAt,
    messages: [{ role: 'assistant', text: 'Changed.' }],
    profile: { ...profile, description },
  });
  const written = [withPromise('Brews tea. Tells how long.', '3')];
  const { store, sent } = openStore({
    '/api/personal-agents/draft/update': () => ({ draft: written.shift() }),
    '/api/personal-agents/draft/turn': { draft: withPromise('Tells how long.', '2') },
    '/api/personal-agents/save': { agent },
  });
  await store.open({ ...draft, updatedAt: '1' } as never);
  const turn = store.turn('Say how long');
  store.update({ description: 'Brews tea.' }, profile);
  await turn;
  await expect(store.save()).rejects.toThrow('Now you see both');
  expect(store.snapshot().activeDraft?.profile.description).toBe('Brews tea. Tells how long.');
  expect(sent('/api/personal-agents/save')).toEqual([]);
  await store.save();
  expect(sent('/api/personal-agents/save')).toEqual([{ draftId: 'draft-1' }]);
  expect(sent('/api/personal-agents/draft/update')).toHaveLength(1);
});

test('nobody can save while the Agent Builder answers: what it changes would be saved unseen', async () => {
  const answer = Promise.withResolvers();
  const { store, page } = openStore({ '/api/personal-agents/draft/turn': () => answer.promise });
  await store.open(draft as never);
  const shown = (busy: boolean) => ({ builder: expect.objectContaining({ busy, isSaving: false }) });
  const turn = store.turn('Is the name good?');
  expect(page.renderBuilder).toHaveBeenLastCalledWith(shown(true));
  answer.resolve({ status: 'ready', draft });
  await turn;
  expect(page.renderBuilder).toHaveBeenLastCalledWith(shown(false));
});

test('the open draft shows the name that another window has given it since', async () => {
  const named = (name: string, updatedAt: string) => ({ ...draft, updatedAt, profile: { ...profile, name } });
  const { store, sent, known } = openStore({
    '/api/personal-agents/draft/update': { draft: named('Mine', '2') },
  });
  await store.open(named('Tutor', '1') as never);
  store.update({ name: 'Mine' }, profile);
  store.leave();
  await expect.poll(() => sent('/api/personal-agents/draft/update')).toHaveLength(1);
  known['/api/personal-agents'] = { agents: [], drafts: [named('Theirs', '3')], community: [] };
  await store.refresh();
  expect(store.snapshot().activeDraft?.profile.name).toBe('Theirs');
});

test('what is typed in one window is at once in the other ones that show the draft', async () => {
  const named = (name: string, updatedAt: string) => ({ ...draft, updatedAt, profile: { ...profile, name } });
  const { store } = openStore({ '/api/personal-agents/draft/update': { draft: named('Tutor One', '2') } });
  const { store: other, page } = openStore();
  await store.open(named('Tutor', '1') as never);
  await other.open(named('Tutor', '1') as never);
  store.update({ name: 'Tutor One' }, profile);
  store.leave();
  await expect.poll(() => other.snapshot().activeDraft?.profile.name).toBe('Tutor One');
  expect(page.renderBuilder).toHaveBeenLastCalledWith({
    builder: expect.objectContaining({ draft: named('Tutor One', '2') }),
  });
});

test('who types into a draft that another window has discarded is told', async () => {
  const { store, known } = openStore({ '/api/personal-agents/draft/update': new Error('Not found.') });
  await store.open(draft as never);
  known['/api/personal-agents'] = { agents: [agent], drafts: [], community: [] };
  store.update({ name: 'Spanish tutor' }, profile);
  store.leave();
  await expect.poll(() => store.snapshot().error).toContain('was discarded elsewhere');
});

test('a draft that could not be discarded is back, and the library says what failed', async () => {
  const { store } = openStore({ '/api/personal-agents/draft/delete': new Error('The disk is full.') });
  await store.refresh();
  await expect(store.discard('draft-1')).rejects.toThrow('The disk is full.');
  expect(store.snapshot()).toMatchObject({
    drafts: [draft],
    error: 'The disk is full.',
    failure: 'The draft could not be discarded',
  });
});

test('a draft with somebody’s words in it is discarded only after a yes', async () => {
  const deleted = '/api/personal-agents/draft/delete';
  const { store, page, sent, known } = openStore({ [deleted]: { drafts: [] } }, false);
  await store.refresh();
  expect(await store.discard('draft-1')).toBe(false);
  expect([store.snapshot().drafts, sent(deleted)]).toEqual([[draft], []]);

  known['/api/personal-agents'] = {
    agents: [],
    drafts: [{ ...draft, profile: { name: '' } }],
    community: [],
  };
  await store.refresh();
  expect(await store.discard('draft-1')).toBe(true);
  expect(page.confirmOrvanAction).toHaveBeenCalledOnce();
});

test('a submission outranks the list that was asked for before it', async () => {
  const { store, known } = openStore({ '/api/personal-agents/submit': { agent, submission: { id: 's' } } });
  await store.refresh();
  const late = Promise.withResolvers<unknown>();
  known['/api/personal-agents'] = late.promise;
  const refreshed = store.refresh();
  await store.submit(agent as never);
  late.resolve({ agents: [agent], drafts: [], community: [] });
  await refreshed;
  expect(store.snapshot().agents).toMatchObject([
    { submission: { id: 's', revision: 2, status: 'submitted' } },
  ]);
});

test('nothing is submitted without a verified address or against the user’s will', async () => {
  const unverified = openStore({
    '/api/account': { account: { verified: false, primaryEmail: 'me@example.test' } },
  });
  expect(await unverified.store.submit(agent as never)).toBeNull();
  expect(unverified.page.verifyPublisherIdentity).toHaveBeenCalledOnce();
  const declined = openStore({}, false);
  expect(await declined.store.submit(agent as never)).toBeUndefined();
  for (const { sent } of [unverified, declined]) expect(sent('/api/personal-agents/submit')).toEqual([]);
});

test('loads of the catalog are shared, and the one that asks anew is shown', async () => {
  const first = Promise.withResolvers<unknown>();
  const json = vi.fn((path: string) =>
    path.endsWith('refresh=1') ? Promise.resolve({ agents: [], source: 'backend' }) : first.promise,
  );
  const render = vi.fn();
  const { load } = createCatalogLoader({ api: { json } as never, render });
  const loads = [load(), load()];
  await load({ refresh: true });
  first.resolve({ agents: [], source: 'offline_cache' });
  await Promise.all(loads);
  expect(json).toHaveBeenCalledTimes(2);
  expect(render.mock.lastCall?.[0]).toMatchObject({ status: 'ready', source: 'backend' });
});

test('an agent greets with its promise and offers its starters, which are what the person says', async () => {
  const { store, page } = openStore();
  await store.start(agent as never);
  await store.start(agent as never, 'Hola');
  expect(page.run.mock.calls).toMatchObject([
    ['d', { initialAssistantMessage: 'd', pendingExecution: { followUpSuggestions: ['Hola'] } }],
    ['Hola', expect.not.objectContaining({ initialAssistantMessage: expect.anything() })],
  ]);
});
