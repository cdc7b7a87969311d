/*
 * Renders results through a test engine and checks what the user then reads, can press and is
 * asked to type. A table covers the wording of the various outcomes. The tests after it cover
 * behaviour over time: repeated renders, sign-in pages that must not open again, answers that
 * arrive too late, and turns that were stopped. Most tests open an engine of their own, and some
 * replace single collaborators on it before rendering.
 */
import { expect, it, vi } from 'vitest';
import { createStoppedTaskResult } from '#shared/tasks/stopped-result.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';
import { isProviderConnectionRecovery } from '../../../../page/results/answer-actions.ts';
import { surfaceState } from '../../../core/surface-state.ts';
import { openTestEngine } from '../testing/open-test-engine.ts';

/**
 * Builds a result that needs input. The execution starts with ok false, which the given members
 * may override, and more adds members to the result itself.
 */
const waiting = (execution: object, more: object = {}): TaskResult => ({
  ok: false,
  status: 'needs_input',
  execution: { ok: false, ...execution },
  ...more,
});
/**
 * A sign-in finished in another browser by typing a code. The mode 'external' is what makes the
 * text say 'your regular browser'.
 */
const calendarCode = {
  needsLogin: true,
  loginService: 'Google Calendar',
  userCode: 'ABCD-1234',
  authorizationMode: 'external',
  externalLogin: true,
  url: 'https://calendar.example/device',
};

// Each row holds a name, the result, a part of the expected text, the whole placeholder and the
// button labels in order. Where several waits hold at once, as for the unreachable service, the
// row also pins down which one wins.
it.each<[string, TaskResult, string, string, string[]]>([
  [
    'a finished task',
    { ok: true, status: 'completed', assistantMessage: 'Done.' },
    'Done.',
    'Ask a follow-up…',
    [],
  ],
  [
    'a sign-in with a code',
    waiting(calendarCode),
    'Authorize Google Calendar in your regular browser using the verification code',
    'Signed in? Reply to continue…',
    ['Authorize Google Calendar', 'I’ve authorized'],
  ],
  [
    'a sign-in on a page',
    waiting(
      {
        needsLogin: true,
        reason: 'jira_login_required',
        loginService: 'Jira',
        url: 'https://jira.example/login',
      },
      { assistantMessage: 'Sign in to Jira, and I’ll go on from there.' },
    ),
    'I’ll go on from there.',
    'Signed in? Reply to continue…',
    ['Sign in to Jira', 'I’ve signed in'],
  ],
  [
    'an app that was disconnected',
    waiting(
      { needsLogin: true, reason: 'provider_authentication_required', source: 'connected_provider' },
      { assistantMessage: 'Notes is disconnected, so nothing was sent.' },
    ),
    'so nothing was sent.',
    'Signed in? Reply to continue…',
    ['Open Connections', 'Check connection'],
  ],
  [
    'an automation that was changed while it waits for Jira',
    waiting({ pendingIntegration: 'jira' }, { assistantMessage: 'Connect Jira API credentials.' }),
    'Add it below, and I’ll continue from here.',
    'Reply here…',
    [],
  ],
  [
    'a missing website',
    waiting({}, { missingFields: ['url_or_query'] }),
    'Which website should I use?',
    'Paste the website URL…',
    ['Open a site'],
  ],
  [
    'an unreachable service',
    { ok: false, status: 'blocked', execution: { reason: 'hosted_access_unavailable', authRequired: true } },
    'I couldn’t connect to',
    'Follow the recovery instructions above…',
    ['Retry', 'Restore account access'],
  ],
  [
    'a batch that stopped halfway',
    {
      ok: false,
      status: 'blocked',
      assistantMessage: 'Not sent to: eve@example.com.',
      executableCommand: 'Mail all three',
      execution: {
        ok: false,
        action: 'send_email_batch',
        reason: 'gmail_api_failed',
        retryable: false,
        nextActions: [{ label: 'Send the rest', command: 'Send only the last', risk: 'draft' }],
      },
    },
    'Not sent to: eve@example.com.',
    'Reply to retry or take a different approach…',
    ['Send the rest'],
  ],
  [
    'a refusal that no retry mends',
    {
      ok: false,
      status: 'blocked',
      execution: { reason: 'hosted_access_unavailable', retryable: false },
      assistantMessage: 'Not now.',
    },
    'Not now.',
    'Follow the recovery instructions above…',
    [],
  ],
  [
    'a provider that refused access',
    {
      ok: false,
      status: 'failed',
      assistantMessage: 'Request failed with status 403.',
      execution: { ok: false, action: 'dynamic_api_code', reason: 'dynamic_api_execution_failed' },
    },
    '**Connection needs attention**',
    'Authorize access, then tell me when you’re done…',
    [],
  ],
  [
    'a task that is shown again while it works',
    { ok: true, status: 'working', assistantMessage: 'Working…' },
    'Working…',
    'Message {{BRAND_NAME}}…',
    [],
  ],
  [
    'a review that waits',
    waiting(
      { presentation: 'conversation', reason: 'permission_required' },
      { assistantMessage: 'Create the ticket?' },
    ),
    'Create the ticket?',
    'Reply here…',
    [],
  ],
  [
    'an agent with a question',
    waiting({ agentName: 'Scout' }, { assistantMessage: 'Which city?' }),
    'Which city?',
    'Tell Scout what to use…',
    [],
  ],
])('says and offers what fits %s', (_name, result, text, placeholder, labels) => {
  const { engine, session, shown } = openTestEngine(() => null);
  // Gives the session a last request, on which retry buttons can fall back: the unreachable
  // service names no command of its own and still offers 'Retry'.
  session.patch({ currentTaskCommand: 'Plan my week' });
  engine.renderResult(result);
  const [message] = shown;
  // Compares a fragment, so a row needs to name only the words that tell its outcome apart.
  expect(message?.text).toContain(text);
  // Compares the whole list, so an extra button or a changed order fails as well.
  expect(message?.actions?.map(({ label }) => label)).toEqual(labels);
  // The placeholder is read from the composer's surface state, where the page gets it, and must
  // match exactly.
  expect(surfaceState('taskComposer').get('command').placeholder).toBe(placeholder);
});

// The result carries no command; the request is known to the session alone and has to be added
// while rendering.
it('offers a failed task’s request again, also where only a step of it has failed', () => {
  const { engine, page, session } = openTestEngine(() => null);
  // Returns no buttons, because the test is about the execution that the formatter is handed.
  const answerActionsForExecution = vi.fn(() => []);
  Object.assign(page.resultFormat, { answerActionsForExecution });
  session.patch({ currentTaskCommand: 'Move card 12, then tell me what is left' });
  const reason = 'provider_action_failed';
  engine.renderResult({ ok: false, status: 'blocked', execution: { ok: false, reason } });
  // The last call counts, as the formatter may be asked more than once during a render.
  expect(answerActionsForExecution).toHaveBeenLastCalledWith(
    expect.objectContaining({ executableCommand: 'Move card 12, then tell me what is left' }),
  );
});

// This result needs input but matches none of the waits that have a sentence of their own, so the
// text it came with must survive.
it('keeps the question with which an app’s connection begins', () => {
  const { engine, page } = openTestEngine(() => null);
  engine.renderResult(waiting({ action: 'mcp_connection_input' }, { assistantMessage: 'Choose a way.' }));
  // An array in toMatchObject must also agree in length, so a second message would fail the test.
  expect(page.conversation.currentConversationSnapshot()).toMatchObject([{ text: 'Choose a way.' }]);
});

it('says that an app is not connected yet to whoever comes back without having allowed it', () => {
  const { engine, shown } = openTestEngine(() => null);
  const result = waiting({
    reason: 'provider_authentication_required',
    needsLogin: true,
    loginService: 'Notes',
    url: 'https://a.example/login',
  });
  // The same object is rendered three times, as happens when the user returns without having
  // connected the app.
  for (let time = 0; time < 3; time += 1) engine.renderResult(result);
  const again = /^Notes isn’t connected yet\. Connect Notes to continue/;
  // The first message is the plain request to connect; the second and third begin by saying that
  // the app is not connected yet.
  expect(shown.map(({ text }) => again.test(text))).toEqual([false, true, true]);
});

// Follows one execution object through rendering, preparation and rendering again. The object must
// stay the same, as prepared executions are recognized by identity.
it('opens a sign-in page once', async () => {
  const { engine, page } = openTestEngine(() => null);
  const result = waiting({ needsLogin: true, url: 'https://a.example/login' });
  engine.renderResult(result);
  // Opens the page itself and leaves the execution marked as prepared.
  await engine.prepareBrowserForResult(result);
  engine.renderResult(result);
  // One call comes from the first render and one from the preparation. The second render must add
  // none, or there would be three.
  expect(page.browserNavigationActions.openInAppBrowser).toHaveBeenCalledTimes(2);
  // From here the task counts as restored from history, so even a new login address must leave the
  // count at two.
  page.taskSessionState.patch({ restoringTaskHistory: true });
  engine.renderResult(waiting({ needsLogin: true, url: 'https://b.example/login' }));
  expect(page.browserNavigationActions.openInAppBrowser).toHaveBeenCalledTimes(2);
});

// The execution has an address that could be opened, so it is the stop that has to prevent it.
it('opens no page for a task that was stopped: it would leave the one that the person is on', async () => {
  const { engine, page } = openTestEngine(() => null);
  const execution = { action: 'sandboxed_browser_steps', url: 'https://a.example/login' } as const;
  await engine.prepareBrowserForResult(createStoppedTaskResult({ execution, message: 'Stopped.' }));
  expect(page.browserNavigationActions.openInAppBrowser).not.toHaveBeenCalled();
});

// Two pages are opened for authorization, one with the task on screen and one without, and only
// the first may be remembered as leading back to the task.
it('leads back from a sign-in only to the task that is on screen', async () => {
  let pageId = '';
  let isTaskShown = true;
  // Reads pageId when called, so each round of the loop returns the id of that round.
  const bridge = { openAuthorizationUrl: async () => ({ ok: true, pageId }) };
  const { engine, page, session } = openTestEngine(() => null, { bridge: bridge as never });
  Object.assign(page.browserNavigationActions, { selectedTaskOwnsSurface: () => isTaskShown });
  session.patch({ currentTaskId: 'task' });
  // Assigns to the outer variable instead of declaring a new one, which is how the bridge gets to
  // see the value.
  for (pageId of ['from the task', 'beside a mail']) {
    await engine.openExternalAuthorizationUrl('https://login.example/');
    // Changes after the first round, so the second authorization begins with the task no longer on
    // screen.
    isTaskShown = false;
  }
  const { browserLinkReturnTasks } = page.browserSessionState.resources;
  // Pairs the opened page with its task. An entry for 'beside a mail' would take the user from
  // another surface back to this task.
  expect([...browserLinkReturnTasks]).toEqual([['from the task', 'task']]);
});

it('connects an app only when the user asks for it, also when the task is shown again', async () => {
  const { engine, page } = openTestEngine(() => null);
  // Puts the page's own check in place of the test engine's, so the reasons below are judged by
  // the real rule.
  Object.assign(page.resultFormat, { isProviderConnectionRecovery });
  const url = 'https://login.example/authorize';
  // Both reasons call for connecting an app, although the second does not follow the naming of the
  // first.
  for (const reason of ['provider_authentication_required', 'google_sheets_login_required'] as const) {
    const { execution = null } = waiting({ needsLogin: true, reason, url });
    // False means that no login was opened. The reason is passed along so that a failure names the
    // case.
    expect(await engine.openLoginForExecution(execution), reason).toBe(false);
  }
  expect(page.browserNavigationActions.openInAppBrowser).not.toHaveBeenCalled();
});

// Covers the put-off render: an answer about the account may be shown only if no other result was
// rendered meanwhile.
it('drops what it finds out about an account once another result is there', async () => {
  // Holds the resolver of the latest lookup, so the test decides when the answer arrives. Each new
  // lookup replaces it.
  let resolve = (_result: TaskResult) => {};
  const resolveAskBillingResult = vi.fn(() => new Promise<TaskResult>((settle) => (resolve = settle)));
  const billing = { isAskBillingResult: ({ status }: TaskResult) => status === 402, resolveAskBillingResult };
  const { engine, said } = openTestEngine(() => null, {
    billing: { ...billing, creditRecoveryActions: () => [] } as never,
  });
  // Still a billing result by its status, but it carries creditAccountVerified, so rendering it
  // does not start another lookup.
  const resolved = { status: 402, creditAccountVerified: true, assistantMessage: 'No credits.' };
  engine.renderResult({ status: 402 });
  // Raises the generation while the first lookup is still open, which makes its answer outdated.
  engine.renderResult({ status: 'completed', assistantMessage: 'Newer.' });
  resolve(resolved);
  await Promise.resolve();
  expect(said()).toEqual(['Newer.']);

  // The same lookup with nothing rendered in between: now the answer is current and must appear.
  engine.renderResult({ status: 402 });
  resolve(resolved);
  // Waits, because the render follows only after the promise has settled. The full list also shows
  // that the outdated answer never came through.
  await vi.waitFor(() => expect(said()).toEqual(['Newer.', 'No credits.']));
});

// Renders two stopped results in a row; the second finds the assistant's message already last and
// must add nothing.
it('says once that a turn was stopped', () => {
  const { engine, said } = openTestEngine(() => null);
  engine.renderResult(engine.stoppedTaskResult());
  engine.renderResult(engine.stoppedTaskResult());
  expect(said()).toEqual(['Response stopped at your request.']);
});
