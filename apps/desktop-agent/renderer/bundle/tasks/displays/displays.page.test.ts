import { expect, it, vi } from 'vitest';
import type { ActivityRow } from '../../../contracts/tasks/task-progress.ts';
import type { TaskResult } from '../../../contracts/tasks/task-turn.ts';
import { surfaceState } from '../../core/surface-state.ts';
import { createTaskSessionState } from '../session/task-session-state.ts';
import { duration } from './duration.ts';
import { performedStepsBuilder } from './performed-steps-builder.ts';
import { phaseClasses } from './phase-presentation.ts';
import { createPlanPresentation } from './plan-presentation.ts';
import { performedSteps } from './result-steps.tsx';
import { createTaskProgress } from './task-progress.ts';

function openProgress({ isInline = false } = {}) {
  const task = createTaskSessionState();
  const timers: (() => void)[] = [];
  const view = {
    renderDuration: vi.fn(),
    renderPlan: vi.fn(),
    renderInlineActivity: vi.fn(() => isInline),
    renderWorkingActivity: vi.fn(),
    updateBrowserStatus: vi.fn(),
  };
  const runtime = {
    beginLiveProgress: vi.fn(),
    isWorking: vi.fn(() => true),
    setInterval: (tick: () => void) => timers.push(tick),
    clearInterval: vi.fn(),
  };
  return { task, timers, view, runtime, progress: createTaskProgress({ task, view, runtime }) };
}

const rows = (...statuses: string[]): ActivityRow[] => statuses.map((status) => [status, status]);

it('keeps the last things the runtime reported, of which only the newest goes on', () => {
  const { task, view, progress } = openProgress();
  for (const title of ['a', 'b', 'c', 'd', 'e']) progress.renderLiveExecutionProgress({ id: title, title });
  const shown = () => task.snapshot().liveExecutionActivity;
  expect(shown()).toMatchObject([
    { title: 'c', status: 'done' },
    { title: 'd', status: 'done' },
    { title: 'e', status: 'active' },
  ]);
  expect(view.renderPlan.mock.lastCall?.[0].at(-1)).toMatchObject({ title: 'e', status: 'in_progress' });
  progress.renderLiveExecutionProgress({ id: 'e', title: 'e', status: 'failed' });
  expect(shown().at(-1)).toMatchObject({ title: 'e', status: 'blocked' });
});

it('says nothing once no turn runs any more', () => {
  const { runtime, view, timers, progress } = openProgress();
  progress.startWorkingActivity(rows('active', 'pending'));
  runtime.isWorking.mockReturnValue(false);
  progress.renderLiveExecutionProgress({ title: 'late' });
  for (const tick of timers) tick();
  expect(view.renderWorkingActivity).not.toHaveBeenCalled();
});

it.each([
  [rows('done', 'active', ...Array(8).fill('pending')), 18],
  [rows(...Array(10).fill('done')), 92],
  [rows('done', 'done', 'pending', 'pending'), 50],
  [rows('pending'), 18],
])('never lets progress look like a standstill or like the end', (given, progress) => {
  const { view, progress: shown } = openProgress();
  shown.renderWorkingActivity(given, { compact: false });
  expect(view.renderWorkingActivity).toHaveBeenLastCalledWith(expect.objectContaining({ progress }));
});

it('leaves the line to the message that waits for the answer, where there is one', () => {
  const { view, progress } = openProgress({ isInline: true });
  progress.renderWorkingActivity(rows('done', 'active'));
  expect(view.renderInlineActivity).toHaveBeenCalledWith(['active', 'active', '']);
  expect(view.renderWorkingActivity).toHaveBeenLastCalledWith(null);
  expect(surfaceState('task-result').get('working-activity').hidden).toBe(true);
});

const measured = {
  startedAt: '2026-01-01T00:00:00Z',
  finishedAt: '2026-01-01T00:00:07Z',
  clientTimings: { requestMs: 9000 },
};

it.each<[string, TaskResult, number]>([
  ['what the runtime says', measured, 7000],
  ['how long the page waited, where the runtime says nothing', { clientTimings: { requestMs: 9000 } }, 9000],
  ['nothing while it is written', { ...measured, status: 'working' }, 0],
  ['nothing when it was cut off', { ...measured, execution: { state: 'interrupted' } }, 0],
])('measures an answer by %s', (_what, result, ms) => {
  expect(openProgress().progress.durationMsFromResult(result)).toBe(ms);
});

it('tells a time as people do, and none that nobody measured', () => {
  duration.render(119_600);
  expect(surfaceState('taskHeader').get('duration')).toEqual({ hidden: false, children: 'Took 2m' });
  duration.render(0);
  expect(surfaceState('taskHeader').get('duration').hidden).toBe(true);
});

it('shows a plan once there is one to look at, and opens it when it needs the user', () => {
  const app = document.createElement('main');
  const surface = surfaceState('task-result');
  const browserStatus = { setText: vi.fn() };
  const plan = createPlanPresentation({ app, surface, browserStatus, plan: { render: () => undefined } });
  const steps = [{ title: 'Find', detail: '', status: 'in_progress' as const }];
  plan.render(steps, { status: 'working' });
  expect(surface.get('plan-block')).toEqual({ hidden: true, open: false });
  expect(browserStatus.setText).toHaveBeenCalledWith('Find', '');
  plan.render(steps, { status: 'needs_input' });
  expect(surface.get('plan-block')).toEqual({ hidden: false, open: true });
  expect(surface.get('plan-count').children).toBe('1 step');
  expect(app.className).toBe('has-plan');
});

it('lists what was really done for a result', () => {
  const { buildPerformedSteps } = performedStepsBuilder.init({ formatMs: (ms) => `${ms} ms` });
  const execution = {
    ok: true,
    action: 'direct_answer' as const,
    screenshotUsed: false,
    timings: { totalMs: 9 },
  };
  const built = buildPerformedSteps({ execution });
  performedSteps.renderResult({ items: built });
  const { children } = surfaceState('task-result').get('performed-steps');
  expect((children as { props: { steps: unknown } }).props.steps).toMatchObject([
    { title: 'OpenAI direct answer' },
    { title: 'Timing captured', detail: 'total 9 ms' },
  ]);
});

const task = { selectedTabDocumentKind: 'task', browserDocumentOwner: 'none' } as const;
it.each([
  ['working', task, false, ['is-working']],
  ['needs_input', task, false, ['is-complete', 'is-needs-input']],
  ['needs_input', task, true, ['is-complete']],
  ['complete', { selectedTabDocumentKind: 'web', browserDocumentOwner: 'task' }, false, ['is-complete']],
  ['complete', { selectedTabDocumentKind: 'web', browserDocumentOwner: 'direct' }, false, []],
] as const)('looks like the task on screen: %s', (phase, shell, hasStructuredInput, classes) => {
  const shown = { phase: { taskId: 'a', phase }, taskId: 'a', shell, hasStructuredInput };
  expect(phaseClasses(shown)).toEqual(classes);
  expect(phaseClasses({ ...shown, taskId: 'b' })).toEqual([]);
});
