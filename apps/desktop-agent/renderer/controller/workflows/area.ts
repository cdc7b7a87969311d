/*
 * Builds the automation operations that the rest of the page calls through `page`, and at the
 * start connects them to the places where a user sets them off: a route, the cards on Home, the
 * working display and the actions under an answer. The handlers look up `page.workflows` when they
 * fire, not when they are registered.
 */
import type { RecordingOperations, WorkflowOperations } from '../../contracts/workflows/operations.ts';
import { feature } from '../feature.ts';
import type { ControllerArea } from '../page-parts.ts';
import { recordSteps } from '../tabs/contract.ts';
import { openTaskPlanInspector, showAutomationsPage } from './automations-page.ts';
import { createPromotedWorkflows, type PromotedWorkflows } from './frequent.ts';
import { createRecordingControls } from './recording/recording-controls.ts';
import { createReplaying } from './recording/replaying.ts';
import { createLauncher } from './runs/launcher.ts';
import { createRunOperations } from './runs/run-turns.ts';
import { saveCurrentTask, teachCorrectSteps } from './saving-tasks.ts';
import { reviewSharedWorkflow } from './shared-links.ts';

export interface WorkflowsParts {
  readonly workflows: WorkflowOperations;
  readonly promotedWorkflows: PromotedWorkflows;
  readonly recording: RecordingOperations;
}

export const workflowsArea: ControllerArea<WorkflowsParts> = {
  parts: {
    workflows: (page) =>
      Object.freeze({
        ...createLauncher(page),
        ...createRunOperations(page),
        reviewSharedWorkflow: (slug: string) => reviewSharedWorkflow(page, slug),
      }),
    // The address is passed as a function, so each refresh filters by the page that is on screen
    // at that time.
    promotedWorkflows: ({ stores }) =>
      createPromotedWorkflows(window.OrvanApi, () => stores.browser.snapshot().currentBrowserUrl),
    // Creating the controls already has an effect: they ask the host whether recording is enabled,
    // and if so listen to browser events, except in an internal document.
    recording: (page) => Object.freeze({ ...createRecordingControls(page), ...createReplaying(page) }),
  },
  atStart: ['recording'],
  start(page) {
    page.documents.onRoute(({ route }) => route === 'automations' && showAutomationsPage(page));
    page.homeCardLaunch.offer({
      // Home's other cards needn't wait for the end of the run.
      workflow: ({ workflowId }) =>
        void (workflowId && page.workflows.launchSavedWorkflow({ id: workflowId })),
    });
    // Does nothing while the task on screen has no plan steps.
    feature('workingActivity').configure({ onViewDetails: () => openTaskPlanInspector(page) });
    page.answerActions.offer<'workflows'>({
      // In a restored conversation nothing waits for it any more.
      start_workflow_recording: () => recordSteps(page),
      open_automations: () => page.documents.enterInternalPreferencesBrowser('automations'),
      save_task_as_workflow: () => saveCurrentTask(page),
      teach_steps: () => teachCorrectSteps(page),
    });
  },
  overlays: () => ({ closeWorkflows: () => undefined }),
};
