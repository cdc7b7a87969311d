import { expect, test, vi } from 'vitest';

import type { JsonRecord } from '#shared/checks.ts';
import { unknownExecutionOutcome } from '../../execution/failure.ts';
import { createFakeBrowser } from '../../testing/fake-browser.ts';
import { done, openTestTurn } from '../../testing/open-test-turn.ts';
import { noAgentsAndSkills, noConnectedProviders, noSavedWorkflows } from '../../testing/vacant-areas.ts';

const url = 'https://tracker.test/board';
const plan = {
  status: 'ready',
  action: 'sandboxed_browser_steps',
  task: { action: 'sandboxed_browser_steps', description: 'Add a card', url_or_query: url },
  goal: { service: 'tracker', effect: 'state_change' },
};

/** A turn whose core asks who else can carry out the plan. All can, unless the test says otherwise. */
async function openTurn(phase: 'all' | 'mcp' | 'browser' = 'all', planned: JsonRecord = plan) {
  const answer = (assistantMessage: string) => vi.fn(async () => ({ ...done, assistantMessage }));
  const by = {
    workflow: answer('workflow'),
    app: answer('app'),
    steps: answer('steps'),
    planner: vi.fn(async () => ({ intent: 'browse' })),
  };
  const { areas } = createFakeBrowser({ id: 'tab-1', url });
  const turn = await openTestTurn(
    async ({ resolveGenericBrowserTurn }) => resolveGenericBrowserTurn?.({ planned, phase }) ?? null,
    {
      ...areas,
      savedWorkflows: {
        ...noSavedWorkflows,
        executeComposedWorkflowTurn: by.workflow,
        executeBackendWorkflowPlan: by.steps,
      },
      connectedProviders: { ...noConnectedProviders, resolveConnectedProviderTurn: by.app },
      agentsAndSkills: { ...noAgentsAndSkills, planTaskWithBackend: by.planner },
    },
  );
  const whoAnswers = async (fields?: object) => (await turn.ask(fields)).body.assistantMessage;
  return { by, whoAnswers, ask: turn.ask };
}

test('each way is tried in its turn, and one that fails leaves it to the next', async () => {
  const { by, whoAnswers } = await openTurn();
  expect(await whoAnswers()).toBe('workflow');
  by.workflow.mockRejectedValue(new Error('No such skill.'));
  expect(await whoAnswers()).toBe('app');
  by.app.mockRejectedValue(new Error('Signed out.'));
  expect(await whoAnswers()).toBe('steps');
  expect(by.steps).toHaveBeenCalledWith(
    expect.objectContaining({ message: 'Add a card', requiresConnectedProviderCompletion: true }),
  );
  by.planner.mockRejectedValue(new Error('No plan.'));
  expect(await whoAnswers()).toBe('Done.');
});

test('after a sign-in an app hears what its own step was asked with, not the last words again', async () => {
  const originalCommand = 'Add a card';
  const { by, ask } = await openTurn('mcp', { ...plan, task: { ...plan.task, originalCommand } });
  const message = 'Make it Sunday';
  for (const continuation of [undefined, 'login_complete']) {
    const { body } = await ask({ message, continuation });
    expect(body.executableCommand).toBe(message);
  }
  const heard = [{ userRequest: message }, { userRequest: originalCommand }];
  expect(by.app.mock.calls.flat()).toMatchObject(heard);
});

test('after a way that has perhaps written something nobody else tries', async () => {
  const { by, ask } = await openTurn('mcp');
  by.app.mockRejectedValue(unknownExecutionOutcome());
  expect((await ask()).body).toMatchObject({ execution: { reason: 'execution_outcome_unknown' } });
  expect(by.planner).not.toHaveBeenCalled();
});

test('the core may ask for connected apps or for browser steps alone', async () => {
  const apps = await openTurn('mcp');
  apps.by.app.mockResolvedValue(null as never);
  expect(await apps.whoAnswers()).toBe('Done.');
  expect([apps.by.workflow, apps.by.planner].map((way) => way.mock.calls.length)).toEqual([0, 0]);

  const steps = await openTurn('browser');
  steps.by.workflow.mockResolvedValue(null as never);
  expect(await steps.whoAnswers()).toBe('steps');
  expect(steps.by.app).not.toHaveBeenCalled();
});

test('whoever chose the website is not sent to the connected app', async () => {
  const { by, whoAnswers } = await openTurn();
  by.workflow.mockResolvedValue(null as never);
  const choice = { providerRouteChoice: 'browser', activePageContext: true, activeBrowserUrl: url };
  expect(await whoAnswers(choice)).toBe('steps');
  expect(by.app).not.toHaveBeenCalled();
  expect(by.steps).toHaveBeenCalledWith(
    expect.objectContaining({ requiresConnectedProviderCompletion: false }),
  );
});
