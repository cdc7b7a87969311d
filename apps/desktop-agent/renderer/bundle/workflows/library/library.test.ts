import { expect, test, vi } from 'vitest';
import type { LibraryWorkflow } from '#shared/workflows/contract.ts';
import type { ApiGlobal } from '../../../contracts/globals/api.ts';
import { activeLibraryPolicy, libraryRows } from './library-rows.ts';
import { createLibraryStore } from './library-store.ts';

const workflow = (name: string, more: Partial<LibraryWorkflow> = {}): LibraryWorkflow => ({
  id: name,
  name,
  command: name,
  source: 'user',
  ...more,
});
const policy = {
  categories: ['Sales', 'Other'],
  fallbackCategory: 'Other',
  apps: [{ id: 'general', label: 'General', iconKey: 'workflow' }],
  fallbackAppId: 'general',
  actions: [],
  skills: [],
};

test('own automations come first, pinned and lately run on top; templates follow the policy while it holds', () => {
  const workflows = [
    workflow('unlisted', { source: 'internal', category: 'Zoo', priority: 9 }),
    workflow('other', { source: 'community', priority: 5 }),
    workflow('sales', { source: 'internal', category: 'Sales' }),
    workflow('never run'),
    workflow('run', { lastRunAt: '2026-01-01T00:00:00Z' }),
    workflow('pinned', { pinned: true }),
  ];
  const order = (expiresAt: number) =>
    libraryRows(workflows, activeLibraryPolicy({ policy, expiresAt })).map((row) => row.displayName);
  expect(order(Date.now() + 60_000)).toEqual(['pinned', 'run', 'never run', 'sales', 'other', 'unlisted']);
  expect(order(Date.now() - 1).slice(3)).toEqual(['unlisted', 'other', 'sales']);
});

test.each<[Partial<LibraryWorkflow>, string, string]>([
  [
    { risk: 'form_fill', lastRunAt: '2026-01-01T00:00:00Z' },
    'Review before submitting',
    'Review & run again',
  ],
  [
    { risk: 'state_change', safetyLabel: 'Harmless', source: 'community' },
    'Review before changes',
    'Review & run',
  ],
  [{ risk: 'state_change', safetyLabel: 'Drafts only', source: 'internal' }, 'Drafts only', 'Review & run'],
  [{ risk: 'read_only', needsRerecord: true }, 'Needs a new recording', 'Needs update'],
])('%o says "%s" beside "%s"', (more, safetyLabel, runLabel) => {
  expect(libraryRows([workflow('x', more)], null)).toMatchObject([{ safetyLabel, runLabel }]);
});

test('an automation is described by what its steps do, and not by all that was asked for', () => {
  const outcome = 'It mails the status. It can’t post it in the chat.';
  const authoring = { outcome } as LibraryWorkflow['authoring'];
  const asked = workflow('Status', { originalQuery: 'Mail the status and post it in the chat', authoring });
  expect(libraryRows([asked], null)).toMatchObject([{ description: outcome }]);
});

function openStore(post: () => Promise<unknown>) {
  const workflows = ['a', 'b', 'c', 'd'].map((name) => workflow(name));
  const list = vi.fn(async () => ({ groups: [{ domain: 'local', workflows }] }));
  const json = ((path: string) => (path === '/api/workflows' ? list() : post())) as ApiGlobal['json'];
  const confirm = vi.fn(async (_question: object) => true);
  return {
    list,
    confirm,
    workflows,
    store: createLibraryStore({ json }, { confirm, run: async () => null }),
  };
}

test('what is being deleted goes at once, and comes back with the reason when that fails', async () => {
  const request = Promise.withResolvers();
  const { store, confirm, workflows } = openStore(() => request.promise);
  store.setSelecting(true);
  const deleting = store.deleteMany(workflows);
  await vi.waitUntil(() => store.state.snapshot().deletedIds.length === 4);
  expect(confirm.mock.lastCall).toMatchObject([
    { detail: '“a”, “b”, “c” and 1 more will be permanently removed.' },
  ]);
  request.reject(new Error('The disk is full.'));
  await deleting;
  expect(store.state.snapshot()).toMatchObject({
    deletedIds: [],
    selectedIds: [],
    notice: { text: 'The disk is full.', isError: true },
  });
});

test('a list that cannot be reloaded stays, and a submission says how it went', async () => {
  const outcomes = [{ submitted: false, reason: 'Too many.' }, { submitted: true }];
  const { store, list } = openStore(async () => ({ result: { workflowSubmission: outcomes.shift() } }));
  const said = () => store.state.snapshot().notice?.text;
  await store.refresh();
  list.mockRejectedValueOnce(new Error('gone'));
  await store.refresh();
  expect([store.state.snapshot().workflows.length, said()]).toEqual([
    4,
    expect.stringMatching(/^Could not refresh/),
  ]);
  await store.submitForReview(workflow('a'));
  expect(said()).toBe('Too many.');
  await store.submitForReview(workflow('a'));
  expect(said()).toMatch(/^Verified and submitted/);
});
