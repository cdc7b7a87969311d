import { afterEach, expect, test, vi } from 'vitest';

import type { LocalTurnContext } from '../../../contracts/tasks/task-turn.ts';
import type { PageParts } from '../../page-parts.ts';
import { createSignIn } from './sign-in.ts';

afterEach(() => vi.unstubAllGlobals());

test('a sign-in that is over before its tab is known leads back to where it began', async () => {
  const resources = {
    browserLinkReturnTasks: new Map<string, string>(),
    browserLinkReturnPages: new Map<string, string>(),
    openingSignIns: new Set<Promise<unknown>>(),
  };
  const browserState = { activeBrowserViewId: 'app' };
  const openExistingBrowserPage = vi.fn();
  const closeOpenBrowserPage = vi.fn();
  const page = {
    stores: { browser: { resources, snapshot: () => browserState, listedPage: () => ({}) } },
    browserEvents: { tell: () => {} },
    browser: { openExistingBrowserPage, closeOpenBrowserPage },
  } as unknown as PageParts;
  const { promise: opening, resolve: open } = Promise.withResolvers<void>();
  resources.openingSignIns.add(opening);

  const { completeOAuthCallback } = createSignIn(page);
  const tab = {
    id: 'sign-in',
    loadState: { navigation: 1, phase: 'ready', recoveryRequired: false },
  } as const;
  const ended = completeOAuthCallback({ ok: true, provider: 'connected_provider' }, tab);
  await new Promise((resolve) => setTimeout(resolve));
  expect(closeOpenBrowserPage).not.toHaveBeenCalled();
  resources.browserLinkReturnPages.set('sign-in', 'app');
  browserState.activeBrowserViewId = 'sign-in';
  open();
  await ended;
  expect(openExistingBrowserPage.mock.calls).toEqual([['app']]);
  expect(closeOpenBrowserPage).toHaveBeenCalledWith('sign-in');
});

test('every task that waits for Google hears of a sign-in that another place began', async () => {
  const submitResult = vi.fn();
  const asked = { google: 'google_workspace', other: undefined };
  const describe = (taskId: keyof typeof asked) => ({ options: { authorizationProvider: asked[taskId] } });
  vi.stubGlobal('OrvanRenderer', { getFeature: () => ({ describe, submitResult }) });
  const resources = {
    browserLinkReturnTasks: new Map(),
    browserLinkReturnPages: new Map(),
    openingSignIns: new Set(),
  };
  const page = {
    stores: {
      browser: { resources, snapshot: () => ({ activeBrowserViewId: 'elsewhere' }) },
      taskTabs: { pages: () => Object.keys(asked).map((taskId) => ({ taskId })) },
    },
    browserEvents: { tell: () => {} },
    browser: { closeOpenBrowserPage: () => {} },
  } as unknown as PageParts;
  const loadState = { navigation: 1, phase: 'ready', recoveryRequired: false } as const;
  const tab = { id: 'sign-in', loadState };
  await createSignIn(page).completeOAuthCallback({ ok: true, provider: 'google_workspace' }, tab);
  expect(submitResult.mock.calls).toEqual([[{ confirmed: true }, 'google']]);
});

test.each([
  ['error', 1],
  ['cancelled', 0],
] as const)(
  'back from a sign-in that ended with "%s", as after one elsewhere, %d turns begin in its task',
  async (reason, turns) => {
    const currentExecution = { reason: 'provider_authentication_required', needsLogin: true };
    const runAgentTurn = vi.fn(async () => {});
    const engine = { taskPhaseSnapshot: () => ({ phase: 'idle' }) };
    vi.stubGlobal('OrvanRenderer', { getFeature: () => engine });
    vi.stubGlobal('reportError', () => {});
    let recovery: { onRetry?: () => Promise<void> } = {};
    const resources = {
      browserLinkReturnTasks: new Map([['sign-in', 'task']]),
      browserLinkReturnPages: new Map(),
      openingSignIns: new Set(),
    };
    const page = {
      stores: {
        browser: { resources, snapshot: () => ({ activeBrowserViewId: 'sign-in' }) },
        task: {
          resources: {},
          snapshot: () => ({ currentTaskId: 'task', currentExecution, currentTaskCommand: 'Read my mail' }),
        },
      },
      browserEvents: { tell: () => {} },
      browser: {
        openTaskDocument: async () => {},
        closeOpenBrowserPage: async () => {},
        showEmbeddedBrowserError: (_: string, _detail: string, shown: { authorizationRecovery: object }) => {
          recovery = shown.authorizationRecovery;
        },
      },
      turns: { runAgentTurn },
    } as unknown as PageParts;
    const loadState = { navigation: 1, phase: 'ready', recoveryRequired: false } as const;
    const callback = { ok: false, provider: 'connected_provider', reason } as const;
    await createSignIn(page).completeOAuthCallback(callback, { id: 'sign-in', loadState });
    await recovery.onRetry?.();
    expect(runAgentTurn).toHaveBeenCalledTimes(turns);
  },
);

test.for([
  ['browser_login_required', undefined, 1],
  ['browser_login_required', undefined, 0, 'a page that asks for a code'],
  ['browser_login_required', ['shop.test', 'example.com'], 1],
  ['browser_login_required', ['shop.test', 'ample.com'], 0],
  ['provider_authentication_required', undefined, 0],
  ['google_calendar_login_required', undefined, 0],
] as const)(
  'a page beside a task that waits with %s for %j: %d turns begin (%s)',
  async ([reason, signInSites, turns, asking]) => {
    vi.stubGlobal('OrvanApi', { json: async () => ({ isSigningIn: asking !== undefined }) });
    const waiting = { currentTaskId: 'task', currentExecution: { reason, needsLogin: true, signInSites } };
    const runAgentTurn = vi.fn(async () => {});
    const engine = { taskPhaseSnapshot: () => ({ phase: 'idle' }), taskHasPendingTurn: () => false };
    vi.stubGlobal('OrvanRenderer', { getFeature: () => engine });
    vi.stubGlobal('reportError', () => {});
    const page = {
      stores: {
        browser: { snapshot: () => ({ activeBrowserViewId: 'page' }), isBrowserPanelVisible: () => true },
        task: { resources: {}, snapshot: () => waiting },
        taskTabs: { session: () => undefined },
        workspace: { snapshot: () => ({}) },
        view: {},
      },
      browser: { selectedTaskOwnsSurface: () => true },
      turns: { runAgentTurn },
      schedulePageTimeout: (check: () => void) => check(),
    } as unknown as PageParts;
    createSignIn(page).scheduleLoginContinuationCheck({
      loading: false,
      url: 'https://www.example.com/',
      title: 'Home',
    });
    await new Promise((resolve) => setTimeout(resolve));
    expect(runAgentTurn).toHaveBeenCalledTimes(turns);
  },
);

test('an automation that ends at a sign-in again does not wait for that to begin once more', async () => {
  const currentExecution = { needsLogin: true, recordedWorkflowId: 'members' };
  const asksAgain = { taskResult: { status: 'needs_input', execution: currentExecution } };
  const page = {
    stores: {
      browser: {},
      task: { snapshot: () => ({ currentExecution }) },
      taskTabs: { nativeIdFor: () => 'page' },
      workspace: {},
      view: {},
    },
    recording: { replayRecordedWorkflow: async () => asksAgain },
  } as unknown as PageParts;
  const { execute } = createSignIn(page).loginContinuationOptions();
  const result = await execute?.(new AbortController().signal, { taskId: 'task' } as LocalTurnContext);
  expect(result).toMatchObject({ status: 'blocked', execution: { retryable: true } });
  expect(result?.execution).not.toHaveProperty('needsLogin');
});

test.each([
  ['a step on that page', { url: 'https://shop.test/cart' }, 1],
  ['a file', {}, 0],
])('a page that turns into a sign-in takes back the approval of %s: %#', (_, step, answers) => {
  const currentExecution = { reason: 'permission_required', permission: { approvalToken: 't' }, ...step };
  const features = { taskPhaseSnapshot: () => ({ phase: 'idle' }), decision: () => undefined };
  const surfaceState = () => ({ patch: () => {} });
  vi.stubGlobal('OrvanRenderer', { getFeature: () => features, surfaceState });
  const renderResult = vi.fn();
  const page = {
    stores: {
      browser: { snapshot: () => ({}), resources: { browserPreparedExecutions: new WeakSet() } },
      task: { resources: {}, snapshot: () => ({ currentTaskId: 'task', currentExecution }) },
      tabs: { session: () => undefined },
      workspace: {},
      view: {},
    },
    browser: { selectedTaskOwnsSurface: () => true },
    turns: { renderResult },
    history: { saveCurrentTaskHistory: async () => {} },
  } as unknown as PageParts;
  const seen = { loading: false, url: 'https://shop.test/login', title: 'Sign in' };
  createSignIn(page).reconcileApprovalWithAuthenticationPage(seen);
  expect(renderResult).toHaveBeenCalledTimes(answers);
});
