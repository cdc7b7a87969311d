import { expect, test } from 'vitest';
import type { PendingTask, TaskExecution } from '#shared/turns/execution.ts';
import { parsePlannedTurn } from '#shared/turns/plan.ts';
import { openTestPolicy } from '../../hosted/policy/open-test-policy.ts';
import { taskPlanOf } from '../../testing/task-plan-of.ts';
import { createExecutionRouting } from '../execution-routing.ts';
import { browserRecoveryTask } from '../retained-task.ts';
import { browserTaskContext } from './browser-task-context.ts';
import { retainBrowserRouteInput } from './retain-browser-input.ts';
import { createWebsiteRoute } from './website-route.ts';

const BROWSER = 'sandboxed_browser_steps';
const waiting: PendingTask = {
  action: 'send_email',
  connectedProvider: true,
  connectionRequired: true,
  service: 'Post',
  url_or_query: 'https://post.example/',
  providerGoal: { effect: 'state_change' },
};
const compound: PendingTask = {
  action: 'task_plan',
  pendingStep: { id: 'send', task: waiting },
  taskPlan: taskPlanOf(
    { id: 'read', capability: 'direct_answer', input: {} },
    { id: 'send', capability: 'send_email', input: { subject: 'Hi' } },
  ),
};

function open(genericRouteOrder = ['connected_provider', 'browser']) {
  return createWebsiteRoute(
    createExecutionRouting(openTestPolicy({ routing: { genericRouteOrder, skillRouteOrder: ['browser'] } })),
  );
}

test.each([
  ['waits for its app', waiting, waiting],
  ['is a step of a longer task', compound, waiting],
  ['was begun by its app', { ...waiting, providerSequence: {} }, null],
  ['lost its step', { ...compound, taskPlan: taskPlanOf() }, null],
  [
    'runs in the browser already',
    { action: BROWSER, providerRouteChoice: 'browser' } as const,
    expect.anything(),
  ],
  ['waits for something else', { action: 'send_email' as const }, null],
])('the website may take over a task that %s, or not', (_, pending, task) => {
  expect(browserRecoveryTask(pending)).toEqual(task);
});

test('the task goes on at the website, and what was approved for the app is not approved there', () => {
  const route = open();
  const plan = route.pendingConnectionBrowserPlan(
    { ...waiting, approvedStateChange: true },
    'https://web.post.example/',
  );
  expect(plan).toMatchObject({
    status: 'ready',
    action: BROWSER,
    execution_route: 'browser',
    task: {
      url_or_query: 'https://web.post.example/',
      enforcedRisk: 'state_change',
      approvedStateChange: false,
    },
  });
  expect(plan?.task).not.toHaveProperty('connectionRequired');
  expect(route.pendingConnectionBrowserPlan(compound)).toMatchObject({
    action: 'task_plan',
    task_plan: {
      steps: [
        { id: 'read', capability: 'direct_answer' },
        { id: 'send', capability: BROWSER, input: { subject: 'Hi', url_or_query: 'https://post.example/' } },
      ],
    },
  });
  expect(open(['connected_provider']).pendingConnectionBrowserPlan(waiting)).toBeNull();
});

test.each([
  ['2999-01-01', 'https://guide.example/'],
  ['2001-01-01', 'https://post.example/'],
])('a guide that holds until %s leads to %s', (expiresAt, url) => {
  const accessGuide = { website: { url: 'https://guide.example/' }, expiresAt };
  const plan = open().pendingConnectionBrowserPlan({ ...waiting, accessGuide });
  expect(plan).toMatchObject({ task: { url_or_query: url } });
});

test('a task for an app, which has no address, goes on at the website of that name', () => {
  const plan = open().pendingConnectionBrowserPlan({ ...waiting, url_or_query: undefined });
  expect(plan).toMatchObject({ task: { url_or_query: 'Post' } });
});

const page = { choice: 'browser', activePageContext: true, activeUrl: 'https://post.example/a' } as const;
const mail = { status: 'ready', action: 'send_email', task: { url_or_query: 'https://post.example/' } };

test.each([
  ['an action on the open site', mail, page, true],
  ['an action that names no site', { ...mail, task: {} }, page, true],
  ['another site', { ...mail, task: { url_or_query: 'https://other.example/' } }, page, false],
  ['a page of the application', mail, { ...page, activeUrl: 'orvanta://home' }, false],
  ['what only an app can do', { ...mail, action: 'create_jira_issue' }, page, false],
  ['the reading of the page itself', { ...mail, action: 'read_page_content' }, page, false],
  ['a question', { ...mail, status: 'needs_input' }, page, false],
  ['several steps', { ...mail, task_plan: { steps: [{}] } }, page, false],
  ['a task that waits for its app', mail, { choice: 'browser', pendingTask: waiting }, true],
  ['a task that waits otherwise', mail, { ...page, pendingTask: { action: 'send_email' } }, false],
  ['no choice', mail, { ...page, choice: null }, false],
] as const)('the choice of the website counts for %s, or not', (_, proposed, context, applies) => {
  const planned = parsePlannedTurn(proposed);
  expect(open().browserRouteChoiceApplies(planned, context)).toBe(applies);
  const chosen = open().browserPlanForChoice(planned, context);
  expect(chosen.action).toBe(applies ? BROWSER : planned.action);
});

test('a task that the browser could not finish keeps its destination, unless it may not be repeated', () => {
  const asks: TaskExecution = { ok: false, reason: 'browser_input_required', url: 'https://post.example/b' };
  const parameters = { providerRouteChoice: 'browser', pageUrl: 'https://post.example/', command: 'Send it' };
  expect(retainBrowserRouteInput(asks, parameters)).toMatchObject({
    browserFallbackAvailable: true,
    browserDestination: {
      requestedUrl: 'https://post.example/',
      observedUrl: 'https://post.example/b',
      service: null,
    },
    pendingTask: { action: BROWSER, originalCommand: 'Send it', url_or_query: 'https://post.example/' },
  });
  const unknown = { ...asks, outcomeUnknown: true };
  expect(retainBrowserRouteInput(unknown, parameters)).toBe(unknown);
  const accessGuide = {
    connectionSummary: 'Not connected.',
    website: { steps: ['Sign in', 'Go on'], unavailableHelp: 'Ask them.' },
  };
  const failed = { ok: false, retryable: true, message: 'Stopped.' };
  expect(retainBrowserRouteInput(failed, { ...parameters, accessGuide }).message).toBe(
    'Stopped.\n\nNot connected.\n\n**Set up website access**\n1. Sign in\n2. Go on\n\nAsk them.',
  );
});

test('whoever works in the browser hears what was said last', () => {
  const policy = openTestPolicy();
  const messages = [
    { role: 'user', content: 'Use the key' },
    { role: 'system', text: 'Hidden' },
    { role: 'assistant', text: 'Done' },
  ];
  expect(browserTaskContext(policy, 'And now', messages, 'something')).toEqual({
    relationship: null,
    latestUserMessage: 'And now',
    conversation: [
      { role: 'user', text: 'Use the key' },
      { role: 'assistant', text: 'Done' },
    ],
  });
});
