import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { WorkflowCatalogEntry } from '#shared/catalog/workflow-catalog.ts';
import { membersOf } from '#shared/checks.ts';
import type { WorkflowGroup } from '#shared/workflows/contract.ts';
import { sanitizeRecording } from '../recording/recording-format.ts';
import { openTestWorkflows } from '../testing/open-test-workflows.ts';
import { approval } from '../testing/test-skills.ts';

const steps = [{ skillId: 'read' }];
const recording = {
  startUrl: 'https://shop.example/',
  steps: [{ action: 'fill', selector: '#q', value: 'my diary' }],
};

async function openLibrary(stored: object[] = [], skills: Parameters<typeof openTestWorkflows>[0] = {}) {
  const opened = await openTestWorkflows(skills);
  const file = join(opened.rootDir, 'data/user-workflows.json');
  await writeFile(file, JSON.stringify({ version: 3, workflows: stored }));
  const groups = async () => (await opened.get('/api/workflows')).body.groups as WorkflowGroup[];
  return {
    ...opened,
    file,
    groups,
    listed: async () => (await groups()).flatMap(({ workflows }) => workflows),
  };
}

test('the same words for the same site are one workflow, which keeps its history', async () => {
  const twin = (id: string, runCount: number) => ({
    id,
    runCount,
    domain: 'shop.example',
    command: 'Get the invoice',
  });
  const { save, listed, get, file } = await openLibrary([
    twin('user-a', 5),
    twin('user-b', 3),
    twin('user-c', 7),
  ]);
  const saved = await save({
    command: 'get the INVOICE!',
    domain: 'https://WWW.Shop.example/x',
    contextUrl: 'https://me:pw@eu.shop.example/bills?q=1#handoff=code',
    steps: [{ skillId: 'read', inputs: { text: 'https://shop.example/#handoff=code' } }],
    runCount: 99,
    apps: ['Sneaked in'],
  });
  expect(saved).toMatchObject({
    id: 'user-a',
    runCount: 15,
    apps: [],
    contextUrl: 'https://eu.shop.example/bills',
  });
  expect(await listed()).toMatchObject([
    { name: 'Get the INVOICE!', schemaVersion: 2, steps: [{ id: 'step-1' }] },
  ]);
  expect(await readFile(file, 'utf8')).not.toContain('handoff');
  expect((await get('/api/workflows/promoted')).body.workflows).toMatchObject([
    { id: 'user-a', recorded: false },
  ]);
});

test('a PIN and a key that an automation needs reach what it does, but no file', async () => {
  const { save, listed, file, rootDir, run, resume, execute } = await openLibrary();
  const text = 'My customer PIN is 8264, the bill is at https://shop.example/bill?session=k9f3';
  const steps = [{ skillId: 'create', inputs: { text } }];
  const { id } = await save({ command: `Mail them: ${text}`, steps });
  expect(await readFile(file, 'utf8')).not.toMatch(/8264|k9f3/);
  expect(await listed()).toMatchObject([{ command: `Mail them: ${text}`, steps: [{ inputs: { text } }] }]);

  const runs = () => readFile(join(rootDir, 'data/workflow-runs.local.json'), 'utf8');
  const waiting = await run(id);
  expect(await runs()).not.toContain('8264');
  expect(await resume(waiting, approval(waiting))).toMatchObject({ status: 'completed' });
  expect(execute.mock.lastCall?.[0]).toMatchObject({ inputs: { text } });
  expect(await runs()).not.toContain('8264');
});

test('nothing is lost by a save or an edit', async () => {
  const recorded = { id: 'user-r', domain: 'shop.example', command: 'Search', recording };
  const { save, edit, listed, service } = await openLibrary([recorded]);
  await expect(save({ command: 'search', domain: 'shop.example', steps })).rejects.toThrow(
    'A recorded automation already',
  );

  // Steps never replace a recording.
  const { id } = await save({
    command: 'Look up',
    domain: 'shop.example',
    contextUrl: 'https://shop.example/a',
    equivalentId: 'user-r',
    steps,
  });

  expect(await edit({ id, name: 'Renamed' })).toMatchObject({
    name: 'Renamed',
    command: 'Look up',
    contextUrl: 'https://shop.example/a',
    steps: [{ skillId: 'read' }],
  });
  await expect(edit({ id, command: 'x', originalQuery: 'Search' })).rejects.toThrow('Another automation');
  expect(await listed()).toMatchObject([{ name: 'Renamed' }, { name: 'Search' }]);
  const rewritten = await edit({ id: 'user-r', command: 'Search', steps });
  expect(rewritten).toMatchObject({ recording: null, previousRecording: recording, steps: [{}] });

  // Whatever a model takes for the same: other words are another automation, unless the save says which it replaces.
  service.reply('matchEquivalentWorkflowWithAI', { result: id });
  const other = { command: 'Find it', domain: 'shop.example', steps };
  expect((await save(other)).id).not.toBe(id);
  expect((await save({ ...other, command: 'Find all', equivalentId: id })).id).toBe(id);

  // One that was edited is another by then than what it was made from.
  expect(await edit({ id, command: 'Mail all', steps })).toMatchObject({ originalQuery: 'Mail all' });
  expect((await save({ ...other, command: 'Find all' })).id).not.toBe(id);
  expect(await listed()).toContainEqual(expect.objectContaining({ id, command: 'Mail all' }));
});

test.each([
  [{}, 'Workflow command is required.'],
  [
    {
      name: 'x',
      steps: [
        { id: 'a', skillId: 'read' },
        { id: 'a', skillId: 'read' },
      ],
    },
    'Workflow step IDs must be unique: a.',
  ],
  [{ name: 'x', steps: [{ skillId: 'gone' }] }, 'Workflow step step-1 references unknown skill gone.'],
  [
    { name: 'x', steps: [{ skillId: 'read', forEach: '$item' }] },
    'Workflow step step-1 has an invalid forEach binding.',
  ],
  [{ name: 'x', inputs: { type: 'array' } }, 'Workflow inputs must be an object schema.'],
  [{ name: 'x', recording: {} }, 'Perform at least one action on the page before saving this workflow.'],
  [
    {
      name: 'x',
      recording: {
        steps: [
          { action: 'click', selector: '#a' },
          { action: 'fill', value: 'Milk' },
        ],
      },
    },
    expect.stringContaining('Something that you pressed, typed or chose could not be kept'),
  ],
])('%j is not saved', async (fields, error) => {
  const { post, listed } = await openLibrary();
  expect(await post('/api/workflows', fields)).toMatchObject({ status: 400, body: { error } });
  expect(await listed()).toEqual([]);
});

test('whoever is about to save a recording learns whose steps it would replace', async () => {
  const { post, service } = await openLibrary([
    { id: 'user-r', domain: 'shop.example', name: 'Leave', command: 'Leave', recording },
    { id: 'user-i', domain: 'shop.example', name: 'Holiday', command: 'Holiday' },
  ]);
  const data = { recording_complete: true, safe_step_count: 1 };
  service.reply('analyzeRecordedWorkflowWithAI', { result: { ok: true, data } });
  const replacedBy = async (name: string, domain: string) => {
    const { body } = await post('/api/workflows/validate-recording', { name, domain, recording });
    return [body.ok, membersOf(body.validation).replaces];
  };
  expect(await replacedBy('leave!', 'shop.example')).toEqual([true, 'Leave']);
  expect(await replacedBy('Leave', 'other.example')).toEqual([true, undefined]);
  // A mere instruction has no steps.
  expect(await replacedBy('Holiday', 'shop.example')).toEqual([true, undefined]);
});

test('the AI hears that passwords and cards were left out of a recording: it lacks nothing for that', async () => {
  const { post, service } = await openLibrary();
  service.reply('analyzeRecordedWorkflowWithAI', ({ facts }) => {
    expect(facts).toMatchObject({ context: { leavesOutSecrets: true } });
    return { result: { ok: true, data: { recording_complete: true, safe_step_count: 1 } } };
  });
  const paid = { ...recording, leavesOutSecrets: true };
  const asked = { name: 'Pay', domain: 'shop.example', recording: paid };
  expect((await post('/api/workflows/validate-recording', asked)).body).toMatchObject({ ok: true });
});

test('a name that several of the user’s own have runs none of them', async () => {
  const named = (id: string, more: object) => ({
    id,
    name: 'Invite Bob',
    domain: 'local',
    command: id,
    ...more,
  });
  const { services } = await openLibrary([
    named('to a review', { steps }),
    named('to lunch', { steps }),
    named('on the site', { recording }),
  ]);
  const { findComposedWorkflow, findRecordedWorkflow } = services.savedWorkflows;
  expect(await findComposedWorkflow('invite bob')).toBeNull();
  expect(await findRecordedWorkflow('invite bob')).toBeNull();
  expect(await findComposedWorkflow('to lunch')).toMatchObject({ id: 'to lunch' });
});

test('what is discarded while the AI judges it is not saved', async () => {
  const { post, listed, service } = await openLibrary();
  const caller = new AbortController();
  service.reply('analyzeRecordedWorkflowWithAI', () => {
    caller.abort();
    return { result: { ok: true, data: { recording_complete: true, safe_step_count: 2 } } };
  });
  await post('/api/workflows', { command: 'Look up', recording }, caller.signal).catch(() => {});
  expect(caller.signal.aborted).toBe(true);
  expect(await listed()).toEqual([]);
});

test('workflows are pinned, matched by their words and deleted', async () => {
  const stored = [
    { id: 'user-r', domain: 'shop.example', name: 'search_shop', command: 'Search the shop', recording },
  ];
  const { post, get, listed } = await openLibrary(stored);
  await post('/api/workflows/pin', { id: 'user-r', pinned: true });
  const browserStartUrl = recording.startUrl;
  expect((await get('/api/workflows/promoted')).body.workflows).toMatchObject([
    { name: 'Search the shop', browserStartUrl, contextUrl: null },
  ]);
  expect(
    (await post('/api/workflows/match-recorded', { command: 'search, the shop' })).body.workflow,
  ).toMatchObject({ id: 'user-r' });
  expect((await post('/api/workflows/delete-many', { ids: ['other'] })).body.error).toBe(
    'Workflows were not found.',
  );
  expect((await post('/api/workflows/delete', { id: 'user-r' })).status).toBe(200);
  expect(await listed()).toEqual([]);
});

test('the catalog offers what can run here, at the risk of its skills', async () => {
  const entry = (name: string, skillId: string, more = {}): WorkflowCatalogEntry => ({
    schemaVersion: 2,
    id: `default.${name}`,
    name,
    command: name,
    risk: 'navigation',
    domain: `${name}.example`,
    steps: [{ id: 'a', skillId, inputs: {} }],
    ...more,
  });
  const loadWorkflowCatalog = vi.fn(async () => [
    entry('plain', 'read'),
    entry('urgent', 'send', { priority: 5 }),
    entry('broken', 'gone'),
    entry('crm', 'read', { requiresConnectedDomains: ['crm.example'] }),
  ]);
  const { listed, get } = await openLibrary([{ id: 'user-a', command: 'Mine' }], { loadWorkflowCatalog });
  expect(await listed()).toMatchObject([
    { name: 'urgent', risk: 'state_change', action: 'send' },
    { name: 'Mine' },
    { name: 'plain' },
  ]);
  expect((await get('/api/workflows/public/CRM?from=link')).body.workflow).toMatchObject({
    slug: 'crm',
    source: 'default',
  });
  expect((await get('/api/workflows/public/broken')).status).toBe(404);
  loadWorkflowCatalog.mockRejectedValue(new Error('Offline.'));
  expect(await listed()).toMatchObject([{ name: 'Mine' }]);
});

test('the community is mirrored without its bad entries, and the user’s own submission is listed once', async () => {
  const publishedAt = '2026-01-01T00:00:00Z';
  const shared = (id: string, more = {}) => ({
    id,
    name: id,
    domain: 'shop.example',
    recording,
    publishedAt,
    ...more,
  });
  const own = { id: 'user-a', command: 'Mine', communitySubmission: { id: 'mine', status: 'submitted' } };
  const { listed } = await openLibrary([own], {
    fetchCommunityWorkflows: async () => [
      shared('bad', { publishedAt: 'yesterday' }),
      shared('good'),
      shared('mine'),
    ],
    fetchMyWorkflowSubmissions: async () => [
      { id: 'mine', localWorkflowId: 'user-a', status: 'approved', publishedAt, reviewNote: 'Thanks' },
    ],
  });
  await expect.poll(listed).toMatchObject([
    { id: 'user-a', communitySubmission: { status: 'approved', reviewNote: 'Thanks' } },
    { id: 'community-good', source: 'community', executionPreference: ['browser'] },
  ]);
});

const at = { x: 0.5, y: 0.5 };
test.each([
  [
    'a password known by its second selector',
    { action: 'fill', selectors: ['#a', 'input[name="password"]'], value: 'x' },
  ],
  ['a card number in any field', { action: 'fill', selector: '#a', value: '4111 1111-1111 1111' }],
  [
    'a security code',
    {
      action: 'fill',
      selector: '#a',
      value: '737',
      control: { tag: 'input', autocomplete: 'billing cc-csc' },
    },
  ],
  [
    'a password in a field for anything',
    { action: 'fill', selector: '#a', label: 'Notes', value: 'my password is k3ttle' },
  ],
  ['a field with a German name', { action: 'fill', selector: '#a', label: 'Geheimzahl', value: '4711' }],
  ['a field with a name in one word', { action: 'fill', selector: 'input[name="loginPin"]', value: '4711' }],
  ['a field called PIN', { action: 'fill', selector: '#a', label: 'Your PIN', value: '4711' }],
  ['what the recorder marked', { action: 'fill', selector: '#a', sensitive: true }],
  ['a click that names nothing', { action: 'click', role: 'button' }],
  ['an address that is none of the web', { action: 'goto', url: 'file:///etc/passwd' }],
  ['a drag onto a secret', { action: 'drag', selector: '#a', destination: { selectors: ['#b', '#cvv'] } }],
  [
    'a drag with one position',
    { action: 'drag', selector: '#a', position: at, destination: { selector: '#b' } },
  ],
  [
    'a one-time code, even in a list',
    {
      action: 'fill',
      selector: '#a',
      role: 'combobox',
      value: '27',
      control: { autocomplete: 'one-time-code' },
    },
  ],
])('a recording does not keep %s', (_what, step) => {
  expect(sanitizeRecording({ steps: [step] }).steps).toEqual([]);
});

test('a recording keeps what was searched for in a list that asks for a new password', () => {
  const field = { action: 'fill', selector: '#room', value: '27', control: { autocomplete: 'new-password' } };
  const { steps } = sanitizeRecording({ steps: [{ ...field, role: 'combobox' }, field] });
  expect(steps).toMatchObject([{ role: 'combobox', value: '27' }]);
});

test('a recording keeps no login and no token of its addresses', () => {
  const startUrl = 'https://ada:pw1@shop.example/a?access_token=s3cret&page=2';
  const click = { action: 'click', selector: '#a', pageUrl: startUrl };
  const stored = JSON.stringify(sanitizeRecording({ startUrl, endUrl: startUrl, steps: [click] }));
  expect(stored).toContain('https://shop.example/a?page=2');
  expect(stored).not.toMatch(/pw1|s3cret/);
});

test('a recording begins at its start, is bounded, and is as risky as all that was done', () => {
  const press = { action: 'press', selector: '#a', key: ' ', recordedAt: 1 };
  const send = { action: 'click', selector: '#b', control: { submit: true, formMethod: 'post' } };
  const stored = sanitizeRecording({
    startUrl: 'https://shop.example',
    steps: [...Array(250).fill(press), send],
  });
  expect(stored).toMatchObject({ version: 1, risk: 'state_change', steps: { length: 201 } });
  expect(stored.steps.slice(0, 2)).toEqual([
    { action: 'goto', url: 'https://shop.example/' },
    { action: 'press', selector: '#a', key: 'Space' },
  ]);
});
