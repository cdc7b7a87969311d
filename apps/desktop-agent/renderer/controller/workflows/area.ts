import type { RecordingOperations, WorkflowLaunchOperations } from '../../contracts/workflows/operations.ts';
import { standIn } from '../../page/inert-api.ts';
import type { ControllerArea } from '../page-parts.ts';

export interface WorkflowsParts {
  readonly workflows: WorkflowLaunchOperations;
  readonly recording: RecordingOperations;
}

export const workflowsArea: ControllerArea<WorkflowsParts> = {
  parts: {
    workflows: () =>
      standIn('workflows', {
        resumeWorkflowInputs: async () => false,
        workflowRunTaskResult: () => ({ ok: false, status: 'blocked' }),
        handleWorkflowRun: () => Promise.reject(new Error('Automations aren’t available yet.')),
        launchSavedWorkflow: () => undefined,
        reviewSharedWorkflow: async () => undefined,
        viewWorkflowRun: async () => undefined,
      }),
    recording: () =>
      standIn('recording', {
        getRecordingState: () => ({ workflowRecordingAvailable: false }),
        prepareAuthenticatedWorkflowRecording: () => undefined,
        toggleWorkflowRecording: async () => undefined,
        replayRecordedWorkflow: () => Promise.reject(new Error('Recorded automations aren’t available yet.')),
        recordedWorkflowLaunchMatch: async () => null,
        runRecordedWorkflow: async () => null,
      }),
  },
  overlays: () => ({ closeWorkflows: () => undefined }),
};
