import type { PendingFeature } from '../pending.ts';
import type { WorkflowRecordingFeature } from './recording-card.ts';
import type { TaskChatRecordingFeature } from './task-chat-recording.ts';

/** Automations: library, builder, inspector, recording and runs. */
export interface WorkflowsContract {
  features: {
    agentsRequestPanel: AgentsRequestPanelFeature;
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
    workflowRecordingFeature: WorkflowRecordingFeature;
    promotedWorkflows: PendingFeature;
    runComposedWorkflow: PendingFeature;
    sharedWorkflowReview: PendingFeature;
    taskWorkflowAuthoring: PendingFeature;
    taskChatRecording: TaskChatRecordingFeature;
  };
  surfaces: {
    workflows: string;
    taskChatRecording: string;
  };
}

export interface AgentsRequestHandlers {
  readonly onRequestAutomation?: () => void;
}

/** The card through which a missing automation is asked for. */
export interface AgentsRequestPanelFeature {
  setHandlers(handlers: AgentsRequestHandlers): void;
}
