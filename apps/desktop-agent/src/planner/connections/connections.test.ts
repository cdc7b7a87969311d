import { expect, test } from 'vitest';
import type { PendingTask } from '#shared/turns/execution.ts';
import { parsePlannedTurn } from '#shared/turns/plan.ts';
import type { ConnectionSelection } from '#shared/turns/request.ts';
import { createFakePage } from '../../testing/fake-browser.ts';
import { taskPlanOf } from '../../testing/task-plan-of.ts';
import { captureCrossAppSource } from './cross-app-source.ts';
import { matchingConnectedMcp, selectedConnectedMcp } from './match-connection.ts';
import { preferConnectedMcpPlan } from './prefer-connected-plan.ts';
import { connectionSetupContinuationPlan, nativeSetupContinuationPlan } from './setup-continuation.ts';

const BROWSER = 'sandboxed_browser_steps';
const board = { id: 'b1', label: 'Task Board', domain: 'board.example', aliases: ['Boards'] };
const notes = { id: 'n1', label: 'Notes', domain: 'notes.example' };
const connections = [board, notes];

test.each([
  [{ service: 'task-board' }, board],
  [{ service: 'b1' }, board],
  [{ message: 'What is new on my boards?' }, board],
  [{ message: 'Copy notes to the task board' }, null],
  [{ service: 'Mail' }, null],
  [{ message: 'Write to kim@board.example' }, null],
])('%j means one connection, or none', (asked, connection) => {
  expect(matchingConnectedMcp(connections, asked)).toBe(connection);
});

test.each(['Example', 'Example (books.example.com)'])(
  'of two apps of one website, the one that is called like it is meant by its name: %s',
  (label) => {
    const site = { domain: 'example.com', aliases: ['Example'] };
    const [tasks, books] = [
      { ...site, id: 't1', label: 'Tasks' },
      { ...site, id: 's1', label },
    ];
    expect(matchingConnectedMcp([tasks, books], { service: 'Example' })).toBe(books);
  },
);

test('labels that differ only in a sign tell two connections apart', () => {
  const [plain, slashed] = ['', '/'].map((end) => ({
    ...notes,
    id: end,
    label: `Notes (a.example/mcp${end})`,
  }));
  const both = [plain!, slashed!];
  expect(both.map(({ label }) => matchingConnectedMcp(both, { service: label }))).toEqual(both);
});

test('the planner may choose a connection when it is sure', () => {
  const choose = (selection: object) =>
    selectedConnectedMcp(connections, { confidence: 'exact', ...selection });
  expect(choose({ connection_id: ' n1 ' })).toBe(notes);
  expect(choose({ provider_label: 'BOARDS' })).toBe(board);
  expect(choose({ provider_label: 'Notes', confidence: 'ambiguous' })).toBeNull();
  expect(
    selectedConnectedMcp([notes, { ...board, label: 'notes' }], {
      confidence: 'exact',
      provider_label: 'Notes',
    }),
  ).toBeNull();
});

const read = { status: 'ready', action: BROWSER, goal: { service: 'Boards', effect: 'read' }, task: {} };
const write = { ...read, goal: { service: 'Boards', effect: 'write' } };

test.each([
  ['a read', read, { goal: { effect: 'read', service: 'Boards' }, mcpPreferredAction: BROWSER }],
  ['a write', write, { goal: { effect: 'write' } }],
  [
    'a read that the planner would ask about',
    { ...read, status: 'needs_input', missing_fields: ['project', ''] },
    { status: 'ready', missing_fields: [], task: { providerUserInputFields: ['project'] } },
  ],
  [
    'an action of its own',
    { ...read, action: 'get_calendar_meetings' },
    {
      action: BROWSER,
      mcpPreferredAction: 'get_calendar_meetings',
      goal: { operation: 'get_calendar_meetings' },
    },
  ],
  [
    'a question about private data',
    {
      status: 'ready',
      action: 'direct_answer',
      requires_private_data: true,
      request_kind: 'private_data',
      risk: 'read',
    },
    {
      action: BROWSER,
      goal: { service: 'Task Board', operation: "answer the user's question using the connected provider" },
    },
  ],
  [
    'an action that nobody here knows',
    { ...write, action: 'water_plants', goal: { service: 'Garden', effect: 'write' } },
    { action: BROWSER, mcpPreferredAction: 'water_plants', task: { service: 'Garden' } },
  ],
])('%s goes to the connected app', (_, planned, expected) => {
  const preferred = preferConnectedMcpPlan(parsePlannedTurn(planned), {
    connections,
    message: 'What is on my boards?',
  });
  expect(preferred).toMatchObject(expected);
});

test.each([
  ['an incomplete write', { ...write, status: 'needs_input' }, {}],
  ['a write where only reading is allowed', write, { connections: [{ ...board, accessMode: 'read_only' }] }],
  ['a longer task', { ...read, task_plan: { steps: [{}] } }, {}],
  ['a public question', { ...read, request_kind: 'information', requires_private_data: false }, {}],
  ['an invitation', { ...write, action: 'send_calendar_invite' }, {}],
  ['the reading of the open page', { ...read, action: 'read_page_content' }, {}],
  [
    'a service without a connection',
    { ...read, goal: { service: 'Mail', effect: 'read' } },
    { activeConnection: board },
  ],
  ['an unsure choice', read, { providerSelection: { confidence: 'ambiguous' } }],
  ['an action of the computer', { ...write, action: 'create_workspace_file' }, {}],
] as const)('%s stays as it was planned', (_, proposed, context) => {
  const planned = parsePlannedTurn(proposed);
  expect(preferConnectedMcpPlan(planned, { connections, message: '', ...context })).toBe(planned);
});

const here = 'https://doc.example/1';

test.each([
  ['another site', { url_or_query: 'https://blog.example/' }, {}, true],
  [
    'a service that lives elsewhere',
    { url_or_query: here },
    { providerConnections: () => [{ websiteUrl: 'https://blog.example/' }] },
    true,
  ],
  ['the same site', { url_or_query: 'https://doc.example/2' }, {}, false],
  [
    'the same site, when the guidance wants a source',
    { url_or_query: here },
    { accessGuidance: async () => ({ requiresDocumentSource: true }) },
    true,
  ],
  [
    'another site, from a page that went on',
    { url_or_query: 'https://blog.example/' },
    { activeBrowserUrl: `${here}2` },
    false,
  ],
  ['another site, with a source already', { url_or_query: 'https://blog.example/', source: {} }, {}, false],
])('the open page is read for a change of %s, or not', async (_, task, options, isRead) => {
  const planned = { goal: { effect: 'state_change', service: 'Blog' }, task };
  const captured = await captureCrossAppSource(planned, {
    activePageContext: true,
    activeBrowserPage: createFakePage(here),
    activeBrowserUrl: here,
    rootDir: '/profile',
    accessGuidance: async () => null,
    readDocument: async () => ({ ok: true, output: 'a document' }),
    readSource: async () => ({ ok: true, output: 'a page' }),
    providerConnections: () => [],
    ...options,
  });
  expect(captured).toEqual({
    planned: isRead ? { ...planned, task: { ...task, source: 'a page' } } : planned,
  });
});

test('a page that cannot be read is told, and the plan stays', async () => {
  const planned = {
    goal: { effect: 'state_change', service: 'Blog' },
    task: { url_or_query: 'https://blog.example/' },
  };
  const url = 'https://docs.google.com/document/d/abc/edit';
  const error = { ok: false, message: 'The source page changed.' };
  const captured = await captureCrossAppSource(planned, {
    activePageContext: true,
    activeBrowserPage: createFakePage(url),
    activeBrowserUrl: url,
    rootDir: null,
    accessGuidance: async () => null,
    readDocument: async () => error,
    readSource: async () => ({ ok: true }),
    providerConnections: () => [],
  });
  expect(captured).toEqual({ planned, error });
});

const post: PendingTask = {
  action: 'publish_wordpress_document',
  url_or_query: 'https://blog.example/',
  approvedStateChange: true,
};
const connectionId = '0123abcd-0123-0123-0123-0123456789ab';
const chosen: ConnectionSelection = { connectionId, hosting: null, status: 'publish' };

test.each([
  [
    'an app',
    { action: 'send_email', connectedProvider: true, enforcedRisk: 'read_only' },
    null,
    { action: BROWSER, goal: { effect: 'read', service: null } },
  ],
  [
    'an app that calls itself otherwise',
    { action: 'connected_provider_action', connectedProvider: true, providerGoal: { service: 'Acme Desk' } },
    { ...chosen, connectionId: 'desk' },
    { action: BROWSER, task: { service: 'desk' }, goal: { service: null } },
  ],
  [
    'a site of the user',
    post,
    chosen,
    { action: post.action, task: { connectionId, status: 'publish', approvedStateChange: false } },
  ],
  [
    'a hosted site',
    post,
    { ...chosen, hosting: 'wordpress_com' },
    { action: BROWSER, task: { service: 'wordpress', connectionMode: 'provider' } },
  ],
  ['no site', post, { ...chosen, connectionId: 'b' }, null],
] as const)('the task goes on once the user connected %s', (_, pending, selection, plan) => {
  const continued = connectionSetupContinuationPlan(pending, selection);
  if (plan) expect(continued).toMatchObject({ status: 'ready', relationship: 'continue_pending', ...plan });
  else expect(continued).toBeNull();
});

test('a step that waited for its connection runs with what was planned for it', () => {
  const step = {
    id: 'send',
    capability: 'send_email' as const,
    input: { subject: 'Hi', source: 'old', body: '$steps.read.output' },
  };
  const pending = {
    action: 'task_plan' as const,
    pendingStep: { id: 'send', task: { action: 'send_email' as const, connectedProvider: true } },
    taskPlan: taskPlanOf(step),
  };
  const continued = connectionSetupContinuationPlan(pending, null);
  const input = { subject: 'Hi', body: '$steps.read.output', action: BROWSER };
  expect(continued).toMatchObject({
    action: 'task_plan',
    task_plan: { steps: [{ capability: BROWSER, input }] },
  });
  expect(JSON.stringify(continued?.task_plan)).not.toContain('old');
  expect(connectionSetupContinuationPlan({ ...pending, taskPlan: taskPlanOf() }, null)).toBeNull();
});

test('work in a folder goes on once the user chose one', () => {
  const pending = { action: 'run_codex_task', description: 'Fix it', enforcedRisk: 'read_only' } as const;
  expect(nativeSetupContinuationPlan(pending, '/projects/app')).toMatchObject({
    action: 'run_codex_task',
    task: { cwd: '/projects/app', approvedStateChange: false },
    goal: { effect: 'read' },
  });
  expect(nativeSetupContinuationPlan(pending, 'projects/app')).toBeNull();
  expect(nativeSetupContinuationPlan({ action: 'send_email' }, '/projects/app')).toBeNull();
});
