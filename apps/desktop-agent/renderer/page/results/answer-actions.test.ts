/*
 * Checks which buttons an execution gets by running the real rules over small partial executions
 * with stubbed sources. The table compares labels alone, in their order, so commands and flags are
 * left to the separate tests after it. Those cover a sign-in after a restart, a retry of something
 * approved, a missing connection and the way a sign-in is opened.
 */
import { expect, test } from 'vitest';
import { createAuthorizationRecovery } from '#shared/tasks/task-recovery.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { createAnswerActions } from './answer-actions.ts';

/**
 * The stubs return fixed texts, so an expected value tells where it came from: 'current' is the
 * fallback when an execution has no command, and 'open ' marks openCommand. Because the save
 * suggestion is true, the save button appears wherever the deciding rule offers it and the
 * execution neither failed nor belongs to a workflow.
 */
const actions = createAnswerActions({
  openCommand: (target) => `open ${target}`,
  actionCommand: () => '',
  approvalActionLabel: () => 'Approve',
  outputCommandFromDetails: () => 'do it',
  getCurrentTaskCommand: () => 'current',
  getWorkflowSaveSuggestion: () => true,
});
/**
 * The approval rule needs this record beside the reason; the reason alone does not lead to it.
 */
const permission = { approvalToken: 'token', action: 'write', risk: 'state_change' } as const;
const provider = { source: 'connected_provider', ok: true, url: 'https://app.example/' };
/**
 * The label defaults to the risk, so an expected label shows which risk got through. In the row
 * for a service's suggestions, 'financial' fails the risk list and the label of 201 characters
 * exceeds the limit of 200, which leaves 'draft' and 'navigation'.
 */
const next = (risk: string, label = risk) => ({ label, command: label, risk });
const fallback = { reason: 'browser_input_required', browserFallbackAvailable: true };
const failedRun = { ok: false, workflowRunId: 'run', reason: 'workflow_execution_failed' };
/**
 * One source is enough for the report button; of the three suggestions two are kept, hence 'a' and
 * 'b'.
 */
const researched = { source: 'openai_web', sources: [{}], followUpSuggestions: ['a', 'b', 'c'] };

// Two rows show the last rule at its plainest: a bare url gives the visit and save buttons, and
// null, read as an empty execution, gives save alone. An empty list is a result as well: it states
// that nothing may be offered, as with a payment whose outcome is unknown.
test.each<[string, object | null, readonly string[]]>([
  ['a step to allow', { reason: 'permission_required', permission }, ['Approve']],
  [
    'a proposal nobody can see',
    { reason: 'permission_required', permission, approvalPreview: { kind: 'generated_image' } },
    ['Request fresh review'],
  ],
  [
    'steps in a connected app',
    { action: 'sandboxed_browser_steps', reason: 'permission_required', permission, source: provider.source },
    ['Approve'],
  ],
  ['a page', { url: 'https://a.example/' }, ['Visit page', 'Save this repeated task as an automation']],
  ['a failure', { ok: false, executableCommand: 'again' }, ['Try again']],
  [
    'a folder that is out of bounds',
    { ok: false, reason: 'workspace_path_not_allowed', executableCommand: 'again' },
    [],
  ],
  [
    'what begins by itself once another step is decided',
    { ok: false, reason: 'browser_page_awaits_approval', executableCommand: 'again' },
    [],
  ],
  ['a failed automation', { ...failedRun, executableCommand: 'what was asked since' }, ['Try again']],
  [
    'an automation that may have sent something',
    { ...failedRun, run: { failure: { outcomeUnknown: true } }, executableCommand: 'again' },
    [],
  ],
  ['what is half done', { ok: false, retryable: false, executableCommand: 'again' }, []],
  [
    'a lost sign-in',
    { reason: 'provider_authentication_required', loginService: 'Gmail', url: 'https://a.example/' },
    ['Reconnect Gmail'],
  ],
  ['a passing failure', { ok: false, retryable: true }, ['Retry']],
  [
    'what may have happened',
    { ok: false, retryable: true, outcomeUnknown: true, executableCommand: 'pay' },
    [],
  ],
  [
    'an approval whose outcome got lost',
    { ok: false, reason: 'approval_result_unavailable', executableCommand: 'pay' },
    [],
  ],
  [
    'a first sign-in',
    { reason: 'gmail_login_required', loginService: 'Gmail', url: 'https://a.example/' },
    ['Authorize Gmail', 'I’ve authorized'],
  ],
  [
    'an approved mail that lacks access by now',
    { reason: 'permission_required', permission, loginService: 'Gmail', requiredPermissions: ['gmail'] },
    ['Approve', 'Reconnect Gmail'],
  ],
  [
    'an automation that waits for a sign-in',
    { reason: 'gmail_login_required', loginService: 'Gmail', workflowRunId: 'run' },
    ['Connect Gmail'],
  ],
  ['a missing connection', { reason: 'provider_connection_required', provider: 'Notes' }, ['Connect Notes']],
  [
    'a set-up link with a password',
    { reason: 'provider_setup_required', connectionSetup: { url: 'https://a:b@a.example/' } },
    ['Open Connections', 'Check access again'],
  ],
  [
    'a website instead',
    { ...fallback, pendingTask: { service: 'Notes', url_or_query: 'https://a.example/' } },
    ['Open Notes', 'Check website access'],
  ],
  ['a website that is none', { ...fallback, pendingTask: { url_or_query: 'javascript:1' } }, []],
  ['an answer by way of the website', { providerFallback: { route: 'browser' } }, ['Connect API/MCP']],
  [
    'coding to go on with',
    { ok: true, codexHandoff: { threadId: crypto.randomUUID(), taskId: 'task-1234' } },
    ['Open in VS Code'],
  ],
  ['researched answer', { action: 'direct_answer', ...researched }, ['Download report', 'a', 'b']],
  [
    'suggestions of a service',
    {
      ...provider,
      nextActions: [next('financial'), next('read_only', 'x'.repeat(201)), next('draft'), next('navigation')],
    },
    ['Visit page', 'draft', 'navigation', 'Save this repeated task as an automation'],
  ],
  [
    'a page to choose',
    { reason: 'browser_navigation_required', needsUserInput: true, url: 'https://a.example/' },
    [],
  ],
  ['nothing', null, ['Save this repeated task as an automation']],
])('offers for %s what can be done', (_name, execution, labels) => {
  // The rows are typed as plain objects, so a misspelt field is no type error here; it would show
  // up as wrong labels.
  const offered = actions.answerActionsForExecution(execution as Partial<TaskExecution> | null);
  expect(offered.map(({ label }) => label)).toEqual(labels);
});

test('what waits for a sign-in since before a restart goes on as it is, without its words being said again', () => {
  // No command is given, so the expected one is the stub's 'current'. toMatchObject also compares
  // the array's length, which rules out a second button.
  const execution = { reason: 'oauth_restart_required', loginService: 'Gmail' } as const;
  expect(actions.answerActionsForExecution(execution)).toMatchObject([
    { label: 'Continue with Gmail', continuation: 'login_complete', command: 'current' },
  ]);
});

test.each([{}, { retryable: true }])(
  'what was approved and failed is tried again as it was approved: %j',
  (failure) => {
    // Either label passes; the continuation is the point, because 'One hour later' makes no sense
    // as a fresh request.
    const execution = { ok: false, ...failure, executableCommand: 'One hour later', waitsAsApproved: true };
    expect(actions.answerActionsForExecution(execution)).toMatchObject([
      { label: expect.stringMatching(/^(Try again|Retry)$/), continuation: 'login_complete' },
    ]);
  },
);

test('after an answer by way of the website, the app that was missing can be connected', () => {
  // The execution names no service elsewhere, so the 'Jira' on the button has to come from this
  // entry.
  const recoveries = [{ service: 'Jira', reason: 'provider_connection_required' }];
  const providerFallback = { route: 'browser', recoveries, notice: '' } as const;
  expect(actions.answerActionsForExecution({ providerFallback })).toMatchObject([
    { action: 'connect_mcp', provider: 'Jira' },
  ]);
});

test.each([
  ['provider_authentication_required', { authorizationUrl: 'https://a.example/', provider: 'Atlassian' }],
  ['provider_login_required', { authorizationUrl: 'https://a.example/' }],
  ['browser_login_required', { command: 'open https://a.example/' }],
] as const)(
  'a sign-in to an app has a tab of its own, which leads back to the task, and one on a page stays there: %s',
  (reason, way) => {
    const asked = { service: 'Atlassian', url: 'https://a.example/', command: 'Which issues are mine?' };
    // It takes this record for browser_login_required to match the authorization rule, since that
    // reason is not in AUTHORIZATION_REASONS.
    const recovery = createAuthorizationRecovery({ ...asked, state: 'reconnect' });
    expect(actions.answerActionsForExecution({ reason, recovery })[0]).toMatchObject(way);
  },
);
