import { expect, test, vi } from 'vitest';

import { membersOf, textOf } from '#shared/checks.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { parsePlannedTask } from '#shared/turns/plan.ts';
import { currentPersonalAgentProfile } from '../hosted/ai/scope/agent-context.ts';
import type { BrowserRuntime } from '../runtime/browser-runtimes.ts';
import type { RuntimeServices } from '../runtime/services.ts';
import { createFakeBrowser } from '../testing/fake-browser.ts';
import { done, openTestTurn, streamTurnId, threadId } from '../testing/open-test-turn.ts';
import { noAgentsAndSkills } from '../testing/vacant-areas.ts';

const BROWSER_PLAN = { goal: 'Send', page_url: 'https://a.test/', risk: 'state_change', steps: [] } as const;

const POST = {
  ...{ documentId: 'notes', revision: '1', connectionId: 'blog', connectionRevision: '1' },
  ...{ status: 'publish', toldOf: '' },
};

const permission = {
  action: 'publish_wordpress_document',
  risk: 'state_change',
  domain: 'blog.test',
  scope: 'digest',
  label: 'Publish “Notes”',
} as const;
/** The step after an approved one. */
const asksAgain = {
  ok: false,
  reason: 'permission_required',
  permission,
  gmailApiPlan: { messages: [] },
} as const;
const expired = {
  status: 400,
  body: { ok: false, reason: 'approval_expired', error: 'Approval request is invalid or expired.' },
};

test('an approved step runs once, whatever is sent again', async () => {
  const { ask, grant, published, services } = await openTurnThatAsks();
  const { execution, approvalToken } = await ask();
  expect(execution).toMatchObject({ permission: { ...permission, rememberAllowed: false, expiresAt: null } });
  expect(execution).not.toHaveProperty('wordpressPlan');

  const [granted, again] = await Promise.all([grant(approvalToken), grant(approvalToken)]);
  expect(granted).toMatchObject({
    status: 200,
    body: { ok: true, grant: null, command: 'Do it', execution: { ok: true, message: 'Published.' } },
  });
  expect(again).toMatchObject(expired);
  expect(published).toEqual([POST]);
  // Opened again, the task doesn't ask again.
  const { result } = (await services.taskHistory.getTaskHistory(threadId)) ?? {};
  expect(result).toMatchObject({ status: 'completed', assistantMessage: 'Published.' });
});

test('a page that has not seen the outcome of an approved step cannot take it out of the conversation', async () => {
  const { ask, grant, services } = await openTurnThatAsks();
  const { taskHistory } = services;
  const { approvalToken } = await ask();
  const seen = await taskHistory.getTaskHistory(threadId);
  if (!seen) throw new Error('The turn was not saved.');
  await grant(approvalToken);
  const revision = (seen.revision ?? 0) + 1;
  const messages = [...seen.messages, { role: 'user', text: 'Thank you' } as const];
  const next = { ...seen, revision, messages, lastTurnId: 'next', result: { status: 'working' } as const };
  await taskHistory.saveTaskHistory(next, { preserveExecution: true });
  const { messages: kept = [] } = (await taskHistory.getTaskHistory(threadId)) ?? {};
  expect(kept.slice(-2).map(({ text }) => text)).toEqual(['Published.', 'Thank you']);
});

test('a step that never ran is told as a failure, and beside its own turn it does not run', async () => {
  const { ask, grant, services, published } = await openTurnThatAsks();
  const { approvalToken } = await ask();
  services.agentTurnExecutions.start(threadId, streamTurnId);
  expect((await grant(approvalToken)).body.execution).toMatchObject({
    ok: false,
    action: 'publish_wordpress_document',
    reason: 'approved_execution_failed',
    message: 'This execution is already running.',
  });
  expect(published).toEqual([]);
});

test('leave for a step without a plan is kept for its next try, or for longer when the user says so', async () => {
  const action = 'open_url';
  const open = { action, wordpressPlan: null, permission: { ...permission, action } } as const;
  const { ask, grant, services } = await openTurnThatAsks(open);
  const once = await grant((await ask()).approvalToken);
  expect(once.body).toMatchObject({ execution: null, grant: { consumeOnUse: true } });
  const kept = await grant((await ask()).approvalToken, { remember: true });
  expect(kept.body).toMatchObject({ grant: { consumeOnUse: false } });
  // Nothing of a private turn is remembered.
  const secret = await grant((await ask({ privateSession: true })).approvalToken, { remember: true });
  expect(secret.body).toMatchObject({ grant: { consumeOnUse: true } });
  expect(await services.permissions.hasPermissionGrant(open.permission)).toBe(true);
});

test('what follows an approved step may need leave again', async () => {
  const { ask, grant } = await openTurnThatAsks({ taskPlanContinuation: {} }, asksAgain);
  const { approvalToken } = await ask();
  const { execution } = (await grant(approvalToken)).body;
  expect(execution).not.toHaveProperty('gmailApiPlan');
  const { approvalToken: another } = membersOf(membersOf(execution).permission);
  expect(another).not.toBe(approvalToken);
  expect(await grant(approvalToken)).toMatchObject(expired);
  expect((await grant(another)).status).toBe(200);
});

test('what follows an approved step has the page that the question was about, and no other', async () => {
  const tab = { id: 'tab-1', url: 'https://docs.test/plan' };
  const { page, areas } = createFakeBrowser(tab);
  const turn = await openTurnThatAsks({ taskPlanContinuation: {} }, { ok: true }, () => areas);
  const about = { activeBrowserPageId: tab.id, activeBrowserUrl: tab.url, activePageContext: true };
  const first = await turn.ask(about);
  await turn.grant(first.approvalToken);
  const second = await turn.ask(about);
  await page.goto('https://bank.test/');
  await turn.grant(second.approvalToken);
  const pages = turn.continueTaskPlan.mock.calls.map(([, , , options]) => options.activeBrowserPage);
  expect(pages).toEqual([page, null]);
});

test('a plan that a new message goes on with knows what was approved before', async () => {
  const taskPlanContinuation = parsePlannedTask({
    taskPlan: { steps: [{ id: 'first', approvalRequired: true, dependsOn: [] }] },
    outputs: { first: { status: 'sent' } },
  });
  const message = 'Review this email. Nothing has been sent.';
  const { ask, post } = await openTurnThatAsks({ taskPlanContinuation, message });
  const { execution, approvalToken } = await ask();
  expect(execution.message).toBe('Review this email. This action has not run yet.');
  const { body } = await post('/api/permissions/refuse', { approvalToken });
  expect(body).toMatchObject({ proposal: { note: 'Discarded. What you approved before stays done.' } });
});

test("the user's own agent stays with a task through its approvals", async () => {
  const profile = { name: 'Dinner Pal', description: 'Cooks', instructions: 'No nuts.', boundaries: 'None' };
  const agent = { id: 'agent-1', source: 'personal', revision: 2, profile };
  const turn = await openTurnThatAsks({ taskPlanContinuation: {} }, undefined, () => ({
    agentsAndSkills: {
      ...noAgentsAndSkills,
      personalAgents: { ...noAgentsAndSkills.personalAgents, resolve: async () => agent },
    },
  }));
  const workingFor: unknown[] = [];
  turn.continueTaskPlan.mockImplementation(async () => {
    workingFor.push(currentPersonalAgentProfile());
    return asksAgain;
  });
  const personalAgentId = `user-agent-${'0'.repeat(36)}`;
  const { approvalToken } = await turn.ask({ personalAgentId, personalAgentRevision: 2 });
  const named = { agentName: 'Dinner Pal', personalAgentId: agent.id, personalAgentRevision: 2 };
  const { execution } = (await turn.grant(approvalToken)).body;
  expect(execution).toMatchObject(named);
  expect(workingFor).toEqual([profile]);
  const { approvalToken: another } = membersOf(membersOf(execution).permission);
  expect((await turn.grant(another)).body.execution).toMatchObject(named);
});

test('browser steps are not run on a page that has long moved on', async () => {
  const data = { ...BROWSER_PLAN, engine: 'playwright_mcp', expiresAt: Date.now() - 1 } as const;
  const { ask, grant } = await openTurnThatAsks({ wordpressPlan: null, sandboxPlan: { data } });
  const { execution, approvalToken } = await ask();
  // The user reviews the very steps.
  expect(execution.sandboxPlan).toEqual({ data });
  expect(await grant(approvalToken)).toMatchObject(expired);
});

test('a step on a page runs once, never after a no, and ends with the process that holds the page', async () => {
  const runApprovedSandboxPlan = vi.fn(async () => ({ ok: true, message: 'Ordered.' }));
  const data = { ...BROWSER_PLAN, engine: 'playwright_mcp', expiresAt: Date.now() + 600_000 } as const;
  const steps = { wordpressPlan: null, sandboxPlan: { data } };
  const { ask, grant, post, restart } = await openTurnThatAsks(steps, undefined, (areas) => ({
    browser: { ...areas.browser, getRuntime: async () => ({}) as BrowserRuntime },
    browserAutomation: { ...areas.browserAutomation, runApprovedSandboxPlan },
  }));
  const refused = await ask();
  const { body } = await post('/api/permissions/refuse', { approvalToken: refused.approvalToken });
  expect(body).toMatchObject({ ok: true, proposal: { state: 'refused' } });
  expect(await grant(refused.approvalToken)).toMatchObject(expired);

  const { approvalToken } = await ask();
  const answers = await Promise.all([grant(approvalToken), grant(approvalToken)]);
  expect(answers.map(({ status }) => status).sort()).toEqual([200, 400]);
  const ordered = { execution: { ok: true, route: 'browser' } };
  expect(answers.find(({ status }) => status === 200)?.body).toMatchObject(ordered);

  const last = await ask();
  restart();
  expect(await grant(last.approvalToken)).toMatchObject({ body: { proposal: { state: 'expired' } } });
  expect(runApprovedSandboxPlan).toHaveBeenCalledOnce();
});

test('steps that were stopped while the browser started do not run', async () => {
  const { promise: started, resolve: start } = Promise.withResolvers<BrowserRuntime>();
  const getRuntime = vi.fn(() => started).mockRejectedValueOnce(new Error('Not yet'));
  const runApprovedSandboxPlan = vi.fn();
  const steps = { wordpressPlan: null, sandboxPlan: { data: BROWSER_PLAN } };
  const { ask, grant, services } = await openTurnThatAsks(steps, undefined, (areas) => ({
    browser: { ...areas.browser, getRuntime },
    browserAutomation: { ...areas.browserAutomation, runApprovedSandboxPlan },
  }));
  const { approvalToken } = await ask();
  const granted = grant(approvalToken);
  await vi.waitFor(() => expect(getRuntime).toHaveBeenCalledTimes(2));
  services.agentTurnExecutions.cancel(threadId, streamTurnId);
  expect((await granted).body.execution).toMatchObject({ ok: false, reason: 'REQUEST_CANCELLED' });
  start({} as BrowserRuntime);
  await new Promise(setImmediate);
  expect(runApprovedSandboxPlan).not.toHaveBeenCalled();
});

test('a conversation that began anew has no steps waiting', async () => {
  const { ask, grant, post } = await openTurnThatAsks();
  const { approvalToken } = await ask();
  const reset = await post('/api/reset-session', { threadId });
  expect(reset.body).toMatchObject({ ok: true, serverState: { hasPendingTask: false } });
  expect(await grant(approvalToken)).toMatchObject(expired);
});

/** A conversation whose turns come to a step that needs leave. */
async function openTurnThatAsks(
  asking: Partial<TaskExecution> = {},
  continued?: TaskExecution,
  areas: (services: RuntimeServices) => Partial<RuntimeServices> = () => ({}),
) {
  const published: unknown[] = [];
  const execution: TaskExecution = {
    ok: false,
    reason: 'permission_required',
    permission,
    wordpressPlan: POST,
    ...asking,
  };
  const turn = await openTestTurn(
    async () => ({ ...done, status: 'needs_input', execution }),
    (services) => ({
      ...areas(services),
      publishing: {
        async executeWordpressPublish(plan) {
          published.push(plan);
          return { ok: true, message: 'Published.' };
        },
      },
    }),
  );
  if (continued) turn.continueTaskPlan.mockResolvedValue(continued);
  return {
    ...turn,
    published,
    async ask(fields?: object) {
      const shown = (await turn.ask(fields)).body.execution as TaskExecution;
      return { execution: shown, approvalToken: membersOf(shown.permission).approvalToken };
    },
    grant: (approvalToken: unknown, fields: object = {}) =>
      turn.post('/api/permissions/grant', { approvalToken: textOf(approvalToken), ...fields }),
  };
}
