/*
 * Fills the plan, its heading and the performed steps in the task-result surface. Both lists go
 * through `StepRows`, and an empty one is replaced by a single explaining row. `renderResult`
 * narrows a result's steps down and then shares `showPerformed` with the plain `render`.
 */
import type {
  PerformedStepsFeature,
  PerformedStepsView,
  PlanFeature,
} from '../../../contracts/tasks/answers/result-features.ts';
import type { TaskResult } from '../../../contracts/tasks/task-turn.ts';
import { brandText } from '../../core/brand-text.ts';
import { surfaceState } from '../../core/surface-state.ts';
import { type StepRow, StepRows } from './step-rows.tsx';

const place = surfaceState('task-result');

/** What the agent means to do. */
export const plan: PlanFeature = {
  setResultStatus: (result) => place.patch('plan-heading', { children: brandText(planHeading(result)) }),
  render(steps) {
    const rows = steps.length > 0 ? steps : [{ status: 'empty', title: 'No active plan.' }];
    place.patch('plan', { children: <StepRows steps={rows} /> });
  },
};

/** What it has done. */
export const performedSteps: PerformedStepsFeature = {
  render: showPerformed,
  renderResult({ status = 'done', items = [] }) {
    place.patch('performed-block', { hidden: true });
    // While a task is idle or working its items are withheld, so that the row for that status
    // shows instead. Afterwards, of three items with one skipped and one internal, a single row
    // remains.
    const isOver = status !== 'idle' && status !== 'working';
    const shown = isOver ? items.filter((step) => step.status !== 'skipped' && !step.internal) : [];
    showPerformed({ status, items: shown });
  },
};

function showPerformed({ status = 'done', items = [] }: PerformedStepsView): void {
  // A status without a row of its own, such as "done", falls back to the general one.
  const steps = items.length > 0 ? items : [NOTHING_PERFORMED[status] ?? NOTHING_REPORTED];
  place.patch('performed-steps', { children: <StepRows steps={steps} /> });
}

/**
 * These constants may stand below the functions that use them because they are read only on a
 * call, once the module has been evaluated.
 */
const NOTHING_REPORTED: StepRow = { status: 'empty', title: 'No runtime calls were reported.' };
const NOTHING_PERFORMED: Readonly<Record<string, StepRow | undefined>> = Object.freeze({
  idle: { status: 'empty', title: 'No runtime calls yet.' },
  working: {
    status: 'running',
    title: 'Runtime started',
    detail: 'Waiting for cache, workflow, planner, browser, and extraction results.',
  },
});

function planHeading({ ok, status }: TaskResult): string {
  // Waiting for input comes first, so it decides the heading even when `ok` is false.
  if (status === 'needs_input') return 'What {{BRAND_NAME}} needs';
  return ok === false || status === 'blocked'
    ? 'What {{BRAND_NAME}} tried'
    : 'How {{BRAND_NAME}} completed this';
}
