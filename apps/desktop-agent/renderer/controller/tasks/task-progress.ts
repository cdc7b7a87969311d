import type { TaskResult } from '../../contracts/tasks/task-turn.ts';
import { formatMs } from '../../page/utilities/format-utils.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { isTurnWorking } from './pending-turn.ts';
import type { TaskPresentation } from './task-presentation.ts';

const LIVE_STATES = ['idle', 'working'];

/** How the task on screen gets on: its plan, its steps, its time. */
export function createTaskProgress(page: PageParts, presentation: TaskPresentation) {
  const { task, view } = page.stores;
  const steps = feature('performedStepsBuilder').init({ formatMs });
  const browserStatus = feature('browserExecutionStatus');
  const { render: renderPlan, steps: shownPlanSteps } = feature('taskExecution').createPlanPresentation({
    app: view.app,
    browserStatus,
    surface: window.OrvanRenderer.surfaceState('task-result'),
    plan: feature('plan'),
  });

  const progress = feature('taskProgress').createController({
    runtime: {
      beginLiveProgress: () =>
        presentation.setTaskPresentation({ conversationalWait: false, directAnswer: false }),
      isWorking: () => isTurnWorking(page, task.snapshot().currentTaskId),
      setInterval: (callback, delay) => window.setInterval(callback, delay),
      clearInterval: (timer) => window.clearInterval(Number(timer)),
    },
    task,
    view: {
      renderDuration: (ms) => feature('duration').render(ms),
      renderPlan,
      renderInlineActivity: (row) => feature('conversation').setWorkingActivity(row?.[1]),
      renderWorkingActivity: (model) => feature('workingActivity').render(model),
      updateBrowserStatus(row) {
        if (row) browserStatus.setText(row[1], row[2] ?? '');
      },
    },
  });
  page.lifetime.add(() => progress.dispose());

  return Object.freeze({
    durationMsFromResult: progress.durationMsFromResult,
    renderLiveExecutionProgress: progress.renderLiveExecutionProgress,
    renderWorkingActivity: progress.renderWorkingActivity,
    setDuration: progress.setDuration,
    startWorkingActivity: progress.startWorkingActivity,
    stopWorkingActivity: progress.stopWorkingActivity,
    renderPlan,
    shownPlanSteps,
    renderPerformedSteps(result: TaskResult | null, state = 'done') {
      const isLive = LIVE_STATES.includes(state);
      const items = isLive || !result ? [] : (steps.buildPerformedSteps(result) ?? []);
      feature('performedSteps').renderResult({ status: isLive ? state : 'done', items });
      view.app?.classList.remove('has-performed');
    },
  });
}
