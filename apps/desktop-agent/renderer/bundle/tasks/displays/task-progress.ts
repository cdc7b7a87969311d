/*
 * Shows what the task on screen is doing, from two sources: prepared rows that a timer moves on,
 * and reports from the runtime. A live report stops the timer, is merged into the task's
 * `liveExecutionActivity`, and redraws both the activity and the plan. Both sources draw through
 * `renderWorkingActivity`, which offers the current row to the inline view first and uses the
 * working-activity place otherwise. The timer and the disposed flag are shared by the methods;
 * once disposed, none of them draws.
 */
import { listOf, membersOf, textOf } from '#shared/checks.ts';
import type { PlanStep } from '#shared/turns/result.ts';
import type { ActivityItem } from '../../../contracts/tasks/answers/result-features.ts';
import type {
  ActivityOptions,
  ActivityRow,
  TaskProgressController,
  TaskProgressSources,
} from '../../../contracts/tasks/task-progress.ts';
import type { TaskResult } from '../../../contracts/tasks/task-turn.ts';
import { surfaceState } from '../../core/surface-state.ts';
import { activityItems, type LiveActivity, mergeLiveActivity } from './activity-rows.ts';

const STEP_MS = 1800;
const LEAST_PROGRESS = 18;
const MOST_PROGRESS = 92;

/** What the task on screen is doing, from a turn's first moment to how long it took. */
export function createTaskProgress({ runtime, task, view }: TaskProgressSources): TaskProgressController {
  const place = surfaceState('task-result');
  let stepTimer: unknown;
  let isDisposed = false;

  function renderWorkingActivity(rows: readonly ActivityRow[], options: ActivityOptions = {}): void {
    if (isDisposed) return;
    const { compact = true, heading = 'Progress' } = options;
    const items = activityItems(rows);
    // When no row is active the last one stands for the whole. Without any rows `row` is
    // undefined, and the compact line falls back to "Working…".
    const shown = items.find(({ status }) => status === 'active') ?? items.at(-1);
    const row: ActivityRow | undefined = shown && [shown.status, shown.title, shown.detail];
    view.updateBrowserStatus(row);
    // If the inline view takes the row, the separate place is hidden and emptied, so that the same
    // words do not appear twice.
    if (view.renderInlineActivity(row)) {
      hideActivity();
      return;
    }
    place.patch('working-activity', { hidden: false, classes: { 'is-compact': compact } });
    view.renderWorkingActivity(
      compact
        ? { compact, title: shown?.title || 'Working…', detail: shown?.detail ?? '' }
        : { compact, heading, progress: progressOf(items), items },
    );
  }

  function hideActivity(): void {
    place.patch('working-activity', { hidden: true });
    view.renderWorkingActivity(null);
  }

  function stopSteps(): void {
    runtime.clearInterval(stepTimer);
    stepTimer = undefined;
  }

  /** Moves the steps on with time itself, until the runtime reports something. */
  function startWorkingActivity(rows: readonly ActivityRow[], options?: ActivityOptions): void {
    // Clearing first means that at most one timer runs, and that a call without rows still ends
    // the old one.
    stopSteps();
    if (isDisposed || rows.length === 0) return;
    const last = rows.length - 1;
    let step = 0;
    // Nothing is drawn before the first tick. With three rows that tick gives done, active,
    // pending; the second gives done, done, active and ends the timer. While the runtime is not
    // working, ticks pass without moving on.
    stepTimer = runtime.setInterval(() => {
      if (!runtime.isWorking()) return;
      step = Math.min(step + 1, last);
      renderWorkingActivity(
        rows.map(([, title, detail], index) => [statusAt(index, step), title, detail]),
        options,
      );
      if (step === last) stopSteps();
    }, STEP_MS);
  }

  function renderLiveExecutionProgress(progress: unknown): void {
    const { id, phase, status, title, detail } = membersOf(progress);
    if (isDisposed || !title || !runtime.isWorking()) return;
    runtime.beginLiveProgress();
    // From here on the reports lead; a timer left running would draw its prepared rows over them.
    stopSteps();
    // A report without an id gets one from phase and title, such as "executing:Open page", so a
    // repeated report keeps the same id. A status that `LIVE_STATUS` does not know, "running"
    // among them, counts as active.
    const latest = {
      id: textOf(id || `${phase || 'execution'}:${title}`),
      status: LIVE_STATUS[textOf(status)] ?? 'active',
      title: textOf(title),
      detail: textOf(detail),
    };
    const items = mergeLiveActivity(listOf(task.snapshot().liveExecutionActivity) as LiveActivity[], latest);
    task.patch({ liveExecutionActivity: items });
    const isNext = phase === 'executing' && status === 'running';
    renderWorkingActivity(
      items.map((item) => [item.status, item.title, item.detail]),
      { heading: isNext ? 'Next action' : 'Progress' },
    );
    view.renderPlan(items.map(planStep));
  }

  return Object.freeze({
    renderWorkingActivity,
    startWorkingActivity,
    renderLiveExecutionProgress,
    stopWorkingActivity() {
      if (isDisposed) return;
      stopSteps();
      hideActivity();
      view.renderInlineActivity();
    },
    setDuration(ms?: number) {
      if (!isDisposed) view.renderDuration(ms);
    },
    durationMsFromResult,
    // Ends the timer and silences the drawing methods, but leaves on screen what is there.
    dispose() {
      stopSteps();
      isDisposed = true;
    },
  });
}

const LIVE_STATUS: Readonly<Record<string, string | undefined>> = Object.freeze({
  completed: 'done',
  failed: 'blocked',
  pending: 'pending',
});

function planStep({ status, title, detail }: LiveActivity): PlanStep {
  // Plan steps call the active state "in_progress", one of the words by which
  // `createPlanPresentation` finds the current step.
  return { title, detail, status: status === 'active' ? 'in_progress' : (status as PlanStep['status']) };
}

function statusAt(index: number, step: number): string {
  if (index === step) return 'active';
  return index < step ? 'done' : 'pending';
}

/** How far a task is, in percent; never so little or so much that nothing seems to happen any more. */
function progressOf(items: readonly ActivityItem[]): number {
  const done = items.filter(({ status }) => status === 'done').length;
  // The lower bound of one item avoids a division by zero for an empty list. Four of four done
  // would be 100 and is held at 92.
  const percent = Math.min(Math.round((done / Math.max(items.length, 1)) * 100), MOST_PROGRESS);
  const isActive = items.some(({ status }) => status === 'active');
  // None done gives 18 instead of 0. One of ten done gives 18 while a row is active, but 10 when
  // none is.
  return percent === 0 || isActive ? Math.max(percent, LEAST_PROGRESS) : percent;
}

/** How long the agent worked on this answer: the time since the task began would count the user's pauses, too. */
function durationMsFromResult(result: TaskResult): number {
  const { status, details, execution, startedAt, finishedAt, clientTimings } = result;
  // Until a turn has ended, its result still holds the times of the turn before.
  if (status === 'working' || execution?.state === 'interrupted') return 0;
  // In order of preference: the measured totals come before the span between start and finish, and
  // the client's own measurement is the last resort.
  const times = [
    details?.requestTimings?.totalMs,
    membersOf(execution?.timings).totalMs,
    Date.parse(textOf(finishedAt)) - Date.parse(textOf(startedAt)),
    clientTimings?.requestMs,
  ];
  // Takes the first positive time. A time that cannot be read becomes NaN, which fails the
  // comparison just as zero and negative spans do; if none is left the answer is 0.
  return times.map(Number).find((time) => time > 0) ?? 0;
}
