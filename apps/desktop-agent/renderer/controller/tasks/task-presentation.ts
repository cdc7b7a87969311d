import { membersOf, textOf } from '#shared/checks.ts';
import type { TaskPresentationContract } from '#shared/turns/history.ts';
import type { PresentationInputs } from '../../contracts/globals/task-presentation.ts';
import type { TaskPresentationFlags } from '../../contracts/tasks/task-session.ts';
import type { TaskResult } from '../../contracts/tasks/task-turn.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

export type TaskPresentation = ReturnType<typeof createTaskPresentation>;

/** How the task on screen is shown, from the page as it stands and from what the task kept of itself. */
export function createTaskPresentation(page: PageParts) {
  const { task, taskTabs, view } = page.stores;
  const { OrvanTaskPresentation: rules } = window;
  const header = window.OrvanRenderer.surfaceState('taskHeader');
  const currentTaskId = () => task.snapshot().currentTaskId ?? '';
  const savedContract = () => taskTabs.presentation(currentTaskId());

  const shownNow = (): PresentationInputs => ({
    classes: view.app?.classList,
    route: view.app?.dataset.taskRoute,
    status: textOf(header.get('task-state').children),
  });

  function syncTaskPresentation(): void {
    const kind = rules.resolveTaskPresentation({ contract: savedContract(), ...shownNow() });
    if (!view.app) return;
    view.app.dataset.taskPresentation = kind;
    view.app.classList.toggle('is-website-question-task', kind === 'websiteQuestion');
  }

  function taskPresentationContract(
    result: TaskResult | null,
    contract: TaskPresentationContract | null = null,
    {
      classes = [],
      route = textOf(contract?.route),
      status = textOf(result?.status),
    }: PresentationInputs = {},
  ): TaskPresentationContract {
    const execution = result?.execution ?? membersOf<unknown>(result);
    return rules.effectivePresentationContract({ contract, execution, classes, route, status });
  }

  return Object.freeze({
    syncTaskPresentation,
    taskPresentationContract,
    currentTaskPresentationContract: (result: TaskResult | null = null) =>
      taskPresentationContract(
        result ?? { execution: task.snapshot().currentExecution },
        savedContract(),
        shownNow(),
      ),
    setCurrentTaskPresentation(contract: TaskPresentationContract | null) {
      if (!currentTaskId()) return;
      taskTabs.setPresentation(currentTaskId(), contract);
      syncTaskPresentation();
    },
    setTaskRoute(route: unknown) {
      if (view.app) view.app.dataset.taskRoute = textOf(route).toLowerCase();
      syncTaskPresentation();
    },
    /** The pill beside the title, and the task's row in the list of recent ones. */
    setTaskState(text: string, className = '') {
      header.patch('task-state', { children: text, className: `pill ${className}` });
      // Above the page there would else stand the last step of what was done before, such as a wait for approval.
      if (className === 'is-working') feature('browserExecutionStatus').setText('Working…', '');
      syncTaskPresentation();
      page.recentTasks.updateCurrentTaskSwitcherItem();
    },
    setTaskPresentation: (flags: Partial<TaskPresentationFlags>) =>
      feature('taskExecution').setTaskPresentation(task, view.app, flags),
  });
}

/** How a task was carried out: by browsing, through a connected app… */
export function taskRouteForResult({ execution, route }: TaskResult): string {
  const executed = execution?.route;
  const named = textOf(membersOf(executed).route || (typeof executed === 'string' && executed) || route);
  return named || (execution?.action === 'sandboxed_browser_steps' ? 'browser' : '');
}
