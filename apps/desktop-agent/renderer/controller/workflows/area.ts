import type {
  RecordedWorkflow,
  RecordingOperations,
  WorkflowLaunchOperations,
} from '../../contracts/workflows/operations.ts';
import { standIn } from '../../page/inert-api.ts';
import type { ControllerArea } from '../page-parts.ts';
import { createRecordingControls } from './recording/recording-controls.ts';
import { createReplaying } from './recording/replaying.ts';

export interface WorkflowsParts {
  readonly workflows: WorkflowLaunchOperations;
  readonly recording: RecordingOperations;
}

export const workflowsArea: ControllerArea<WorkflowsParts> = {
  parts: {
    workflows: (page) =>
      standIn('workflows', {
        resumeWorkflowInputs: async () => false,
        workflowRunTaskResult: () => ({ ok: false, status: 'blocked' }),
        handleWorkflowRun: () => Promise.reject(new Error('Automations aren’t available yet.')),
        launchSavedWorkflow(automation) {
          const workflow = automation as RecordedWorkflow;
          if (workflow.recording) void page.recording.runRecordedWorkflow(workflow);
        },
        reviewSharedWorkflow: async () => undefined,
        viewWorkflowRun: async () => undefined,
      }),
    recording: (page) => Object.freeze({ ...createRecordingControls(page), ...createReplaying(page) }),
  },
  atStart: ['recording'],
  start(page) {
    page.answerActions.offer({
      start_workflow_recording: () => page.recording.toggleWorkflowRecording(),
      open_automations: () => page.documents.enterInternalPreferencesBrowser('automations'),
    });
  },
  overlays: () => ({ closeWorkflows: () => undefined }),
};
