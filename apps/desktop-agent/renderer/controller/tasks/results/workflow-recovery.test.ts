import { afterEach, expect, test, vi } from 'vitest';
import type { JsonRecord } from '#shared/checks.ts';
import type { ApiGlobal } from '../../../contracts/globals/api.ts';
import type { TaskResult } from '../../../contracts/tasks/task-turn.ts';
import { createTaskWorkflowRecovery } from './workflow-recovery.ts';

const JIRA = { execution: { workflowRunId: 'r', run: { pending: { integration: 'jira' } } } } as TaskResult;
const SIGN_IN = 'google_calendar_login_required';
const CONNECTION = 'integration_setup_required';
const WAITING: TaskResult = { status: 'needs_input', execution: { workflowRunId: 'r', reason: SIGN_IN } };

afterEach(() => void vi.useRealTimers());

/** The runtime answers with these runs one after another, and fails when it has no more. */
function openRecovery(runs: JsonRecord[], waiting: string[] = [], decides = false) {
  const session = { currentTaskId: 'task', sessionEpoch: 1, isAsked: false, goesOn: false };
  const seen = { asked: [] as string[], put: [] as string[], shown: [] as unknown[], kept: [] as unknown[] };
  async function json(path: string): Promise<unknown> {
    seen.asked.push(path);
    if (runs.length === 0) throw new Error('Gone');
    const run = runs.shift();
    return { run, interrupted: run?.interrupted };
  }
  const recovery = createTaskWorkflowRecovery({
    state: { snapshot: () => ({ ...session }) },
    api: { json: json as ApiGlobal['json'] },
    workflow: {
      workflowRunTaskResult: ({ status }) => ({ assistantMessage: String(status) }),
      tellWhatBecame: () => undefined,
      async handleWorkflowRun(run, { since }) {
        const isForJira = run.pending?.type === 'integration_setup_required' && run.id;
        if (run.status !== 'needs_approval' && !isForJira) return run;
        seen.put.push(since ? `${run.id}, since then: ${since}` : run.id);
        // The person looked at another task before they decided.
        session.sessionEpoch += 1;
        if (isForJira) return run;
        if (run.status === 'needs_approval' && run.id === 'dies') throw { status: 0 };
        return decides ? { ...run, status: 'completed' } : run;
      },
    },
    hasInlineApproval: () => false,
    hasOpenQuestion: () => session.isAsked,
    goesOnAfterJira: () => session.goesOn,
    waitingRuns: () => waiting,
    isToldSince: (runId) => runId === 'told',
    renderResult: ({ assistantMessage }) => seen.shown.push(assistantMessage),
    tell: (text) => seen.shown.push(text),
    commit: ({ assistantMessage }) => seen.kept.push(assistantMessage),
  });
  return { ...recovery, ...seen, session };
}

test('follows a run to its end, and says once that it waits', async () => {
  vi.useFakeTimers();
  const page = openRecovery([{ status: 'pending' }, { status: 'running' }, { status: 'completed' }]);
  await Promise.all([page.restoreJiraWorkflowRun(JIRA, 'task'), vi.runAllTimersAsync()]);
  expect(page.shown).toEqual([expect.stringContaining('hasn’t returned a result yet')]);
  expect(page.kept).toEqual(['completed']);
});

test('leaves a run to the form that has just connected Jira for it', async () => {
  const page = openRecovery([{ status: 'running' }, { status: 'completed' }]);
  page.session.goesOn = true;
  await page.restoreJiraWorkflowRun(JIRA, 'task');
  expect([page.asked, page.shown, page.kept]).toEqual([[], [], []]);
});

test('stops when the user turns to another task', async () => {
  vi.useFakeTimers();
  const page = openRecovery([{ status: 'running' }, { status: 'completed' }]);
  const following = page.restoreJiraWorkflowRun(JIRA, 'task');
  await vi.waitUntil(() => page.shown.length > 0);
  page.session.currentTaskId = 'other';
  await Promise.all([following, vi.runAllTimersAsync()]);
  expect([page.asked.length, page.shown.length, page.kept.length]).toEqual([1, 1, 0]);
});

test('says so when the run cannot be read', async () => {
  const page = openRecovery([]);
  await page.restoreJiraWorkflowRun(JIRA, 'task');
  expect(page.shown).toEqual([expect.stringContaining('I couldn’t check')]);
});

test.each([
  [SIGN_IN, 'completed', ['completed']],
  [SIGN_IN, 'needs_approval', []],
  [CONNECTION, 'completed', ['completed']],
] as const)('resumes a run that waited for "%s", which is then %s', async (reason, status, kept) => {
  const run = { status: 'needs_input', pending: { type: reason, stepId: 'a' }, approvedStepIds: [] };
  const page = openRecovery([run, { status }]);
  const execution = { workflowRunId: 'r', reason };
  await page.restorePendingWorkflowApproval({ status: 'needs_input', execution }, 'task');
  expect(page.asked).toEqual(['/api/workflow-runs/r', '/api/workflows/resume']);
  expect(page.kept).toEqual(kept);
});

test('asks again for a missing connection, and does nothing by itself that was approved before', async () => {
  const run = {
    status: 'needs_input',
    pending: { type: CONNECTION, integration: 'slack', stepId: 'a' },
    approvedStepIds: ['a'],
  };
  const page = openRecovery([run]);
  const execution = { workflowRunId: 'r', reason: CONNECTION } as const;
  await page.restorePendingWorkflowApproval({ status: 'needs_input', execution }, 'task');
  expect([page.asked, page.kept]).toEqual([['/api/workflow-runs/r'], ['needs_input']]);
});

test('leaves a run to the question that its task still asks', async () => {
  const page = openRecovery([{ status: 'needs_input', pending: { type: SIGN_IN } }]);
  page.session.isAsked = true;
  await page.restorePendingWorkflowApproval(WAITING, 'task');
  expect(page.asked).toEqual([]);
});

test('asks again for what still waits after another question, and tells how it ended', async () => {
  const runs = [
    { id: 'refused', status: 'failed' },
    { id: 'open', status: 'needs_approval' },
  ];
  const page = openRecovery(runs, ['open', 'refused'], true);
  await page.restorePendingWorkflowApproval({ status: 'completed' }, 'task');
  expect(page.asked).toEqual(['/api/workflow-runs/refused', '/api/workflow-runs/open']);
  expect(page.put).toEqual(['open, since then: answer']);
  expect(page.kept).toEqual(['completed']);
});

test.each([
  ['since the application was started', { id: 'old', status: 'running', interrupted: true }, 1],
  ['just when it was approved', { id: 'dies', status: 'needs_approval' }, 1],
  ['and was told of already', { id: 'told', status: 'running', interrupted: true }, 0],
])('after another question, too, the task keeps that a run was interrupted %s', async (_, run, times) => {
  const page = openRecovery([run], [run.id]);
  await page.restorePendingWorkflowApproval({ status: 'completed' }, 'task');
  expect(page.kept).toEqual(Array(times).fill(expect.stringContaining('was interrupted')));
});

test('after another question, too, the task keeps that what a run had begun may be done', async () => {
  const run = { id: 'old', status: 'failed', failure: { outcomeUnknown: true } };
  const page = openRecovery([run], [run.id]);
  await page.restorePendingWorkflowApproval({ status: 'completed' }, 'task');
  expect(page.kept).toEqual(['failed']);
});

test('asks again for Jira after another question, without saying it twice', async () => {
  const pending = { type: 'integration_setup_required', integration: 'jira' };
  const page = openRecovery([{ id: 'report', status: 'needs_input', pending }], ['report']);
  await page.restorePendingWorkflowApproval({ status: 'completed' }, 'task');
  expect([page.put, page.shown, page.kept]).toEqual([['report'], [], []]);
});

test.each([
  ['permission_required', 1, 'old, since then: proposal'],
  ['planner_unavailable', 1, 'old, since then: failure'],
  [undefined, 1, 'old, since then: answer'],
  // The turn has changed it, as a no to one of its steps does.
  [undefined, 3, 'old'],
] as const)(
  'after a turn that ended with %s, a run last changed at %d is put as "%s"',
  async (reason, minute, put) => {
    const at = (minutes: number) => new Date(minutes * 60_000).toISOString();
    const page = openRecovery([{ id: 'old', status: 'needs_approval', updatedAt: at(minute) }], ['old']);
    const result: TaskResult = { status: 'needs_input', startedAt: at(2), execution: { reason } };
    await page.restorePendingWorkflowApproval(result, 'task');
    expect(page.put).toEqual([put]);
  },
);
