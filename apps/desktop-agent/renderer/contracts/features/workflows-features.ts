/*
 * Names the features around automations, from the library to the runs, and gives each the shared
 * `PendingFeature` type.
 */
import type { PendingFeature } from './pending-feature.ts';

/** Automations: library, builder, inspector, recording and runs. */
export interface WorkflowsFeatures {
  workflows: PendingFeature;
  workflowActions: PendingFeature;
  workflowComposer: PendingFeature;
  workflowData: PendingFeature;
  workflowExecution: PendingFeature;
  workflowInputs: PendingFeature;
  workflowInspector: PendingFeature;
  workflowInspectorController: PendingFeature;
  workflowLaunch: PendingFeature;
  workflowLibraryViewModel: PendingFeature;
  /**
   * The suffix belongs to the key, so the derived global is `OrvanWorkflowRecordingFeature`;
   * dropping it here would change that name too.
   */
  workflowRecordingFeature: PendingFeature;
  promotedWorkflows: PendingFeature;
  runComposedWorkflow: PendingFeature;
  sharedWorkflowReview: PendingFeature;
  taskWorkflowAuthoring: PendingFeature;
}
